import type { ModelProvider } from '../../common/models'
import { refusalText } from '../account/ask'
import { attempt } from '../account/source'
import { t } from '../kernel/language'
import { redraw } from '../kernel/markup'
import { coopToast } from '../kernel/notice'
import { invalidateUserFeatures } from '../models/features'
import { onCatalogo } from '../models/providers'
import { type ApiDraft, type ApiOwner, draftOf, listedModels, standardModel } from './api-draft'
import { apiForm } from './api-form'

const test = (form: ApiDraft, { ask, routes }: ApiOwner) => {
  const { test: mine, fields } = form
  return mine.run(async () => {
    const { id, kind, protocol, baseUrl, apiKey } = fields
    const answer = await ask(routes.probe, { id, kind, protocol, baseUrl, apiKey })
    if (!answer.ok) return { text: refusalText(answer) ?? t('Falhou.'), look: 'says-bad' }
    const { models = [], aviso } = answer
    if (form.test !== mine) return undefined
    if (models.length) fields.models = models.join(', ')
    else form.advanced = true
    return models.length
      ? { text: t('Chave válida — {n} modelo(s) encontrado(s).', { n: models.length }), look: 'says-good' }
      : { text: t(aviso || 'Chave válida.'), look: 'says-warn' }
  }, t('Testando...'))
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

  const save = (form: ApiDraft) =>
    form.save.run(async () => {
      const record = { ...form.fields, models: listedModels(form), defaultModel: standardModel(form) }
      const isSaved = await attempt(async () => {
        await owner.ask(owner.routes.save, record)
        await invalidateUserFeatures()
        await owner.refresh()
      })
      if (isSaved && draft === form) close()
      if (isSaved) coopToast(t(owner.saved))
      return undefined
    })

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
    view: () => apiForm(draft!, owner, { test, save, close }),
  }
}
