import type { ModelProvider } from '../../common/models'
import { refusalText } from '../account/ask'
import { tell } from '../kernel/dialog'
import { t } from '../kernel/language'
import { redraw } from '../kernel/markup'
import { state } from '../kernel/state'
import { invalidateUserFeatures } from '../models/features'
import { onCatalogo } from '../models/providers'
import { type ApiDraft, type ApiOwner, address, draftOf, recordOf, silent } from './api-draft'
import { apiForm } from './api-form'

const test = async (form: ApiDraft, { ask, routes }: ApiOwner) => {
  if (!form.baseUrl.trim()) {
    form.said = {
      text: t('Escolha um fornecedor primeiro (ou preencha o endpoint em Opções avançadas).'),
      look: 'says-bad',
    }
    return redraw()
  }
  const asked = address(form)
  form.said = silent
  form.busy = 'test'
  redraw()
  let said: ApiDraft['said']
  let found: string[] = []
  try {
    const protocol = form.kind === 'image' ? form.protocol : 'openai-chat'
    const answer = await ask(routes.probe, { ...asked, protocol })
    found = (answer.ok && answer.models) || []
    if (!answer.ok) said = { text: refusalText(answer) ?? t('Falhou.'), look: 'says-bad' }
    else if (found.length) {
      said = { text: t('Chave válida — {n} modelo(s) encontrado(s).', { n: found.length }), look: 'says-good' }
    } else said = { text: t(answer.aviso || 'Chave válida.'), look: 'says-warn' }
  } catch (error) {
    said = { text: (error as Error).message, look: 'says-bad' }
  }
  form.busy = ''
  // An answer about another key or address than the ones that stand there now would mislead.
  if (JSON.stringify(asked) === JSON.stringify(address(form))) {
    form.said = said
    if (found.length) form.models = found.join(', ')
    else if (said.look === 'says-warn') form.advanced = true
  }
  redraw()
}

/** The form for an API of one owner. */
export const newApiEditor = (owner: ApiOwner) => {
  let draft: ApiDraft | null = null
  /** Where the form stood the person goes on: with the row in its place, or the button for a new one. */
  const close = () => {
    const form = document.querySelector('.api-editor')
    const list = form?.parentElement
    const place = list && [...list.children].indexOf(form!)
    draft = null
    redraw(() => {
      const next = list?.children[place!] ?? list?.parentElement?.querySelector('.api-add')
      next?.querySelector('button')?.focus()
    })
  }
  onCatalogo(registry => {
    if (!registry) draft = null
  })

  const save = async (form: ApiDraft) => {
    const { featuresEpoch: epoch } = state
    form.busy = 'save'
    redraw()
    try {
      await owner.ask(owner.routes.save, recordOf(form, !!owner.shares?.()))
      if (epoch !== state.featuresEpoch) return
      await invalidateUserFeatures()
      await owner.refresh()
      if (draft === form) close()
      owner.saved?.()
    } catch (error) {
      form.busy = ''
      redraw()
      if (epoch === state.featuresEpoch) await tell((error as Error).message)
    }
  }

  return {
    /** The id of the API whose form is open, empty for a new one; absent when none is. */
    get edits() {
      return draft?.edits
    },
    open(record?: ModelProvider) {
      draft = draftOf(record)
      redraw(() => {
        const form = document.querySelector('.api-editor')
        form?.scrollIntoView({ block: 'nearest', behavior: 'smooth' })
        form?.querySelector<HTMLElement>('select, input')?.focus({ preventScroll: true })
      })
    },
    close,
    view() {
      const form = draft!
      return apiForm(form, owner, { test: () => test(form, owner), save: () => save(form), close })
    },
  }
}
