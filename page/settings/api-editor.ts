import type { ModelProvider } from '../../common/models'
import { refusalText } from '../account/ask'
import { amongAnswers, attempt } from '../account/source'
import { t } from '../kernel/language'
import { redraw } from '../kernel/markup'
import { coopToast } from '../kernel/notice'
import { invalidateUserFeatures } from '../models/features'
import { type ApiDraft, type ApiOwner, draftOf, freeId, listedModels, standardModel } from './api-draft'

/** The form that is open for one owner's APIs, if any. */
export const opened = ({ routes }: ApiOwner) =>
  amongAnswers(`form${routes.save.path}`, () => ({ form: undefined as ApiDraft | undefined }))

export const testApi = (form: ApiDraft, { ask, routes }: ApiOwner) => {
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

export const openApi = (owner: ApiOwner, record?: ModelProvider) => {
  opened(owner).form = draftOf(record)
  redraw(() => {
    const form = document.querySelector('.api-editor')
    form?.scrollIntoView({ block: 'nearest', behavior: 'smooth' })
    form?.querySelector<HTMLElement>('select, input')?.focus({ preventScroll: true })
  })
}

/** Closes the form, and moves the focus to the row in its place, or to the button that adds an API. */
export const closeApi = (place: ReturnType<typeof opened>) => {
  const form = document.querySelector('.api-editor')
  const list = form?.parentElement
  const at = list && [...list.children].indexOf(form!)
  place.form = undefined
  redraw(() => {
    const next = list?.children[at!] ?? list?.parentElement?.querySelector('.api-add')
    next?.querySelector('button')?.focus()
  })
}

export const saveApi = (form: ApiDraft, owner: ApiOwner) => {
  const place = opened(owner)
  return form.save.run(async () => {
    // A new API must not replace another one, which has its own key.
    const id = form.edits || freeId(form.fields.id.trim().toLowerCase(), owner.apis())
    const record = { ...form.fields, id, models: listedModels(form), defaultModel: standardModel(form) }
    const isSaved = await attempt(async () => {
      await owner.ask(owner.routes.save, record)
      await invalidateUserFeatures()
      await owner.refresh()
    })
    if (isSaved && place.form === form) closeApi(place)
    if (isSaved) coopToast(t(owner.saved))
    return undefined
  })
}
