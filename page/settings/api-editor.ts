import type { ModelProvider } from '../../common/models'
import { refusalText } from '../account/call-service'
import { runOrAlert, stateWithAnswers } from '../account/source'
import { t } from '../kernel/language'
import { redraw } from '../kernel/markup'
import { coopToast } from '../kernel/toast'
import { invalidateUserFeatures } from '../models/features'
import { type ApiDraft, type ApiOwner, defaultModelOf, draftOf, fieldsToSave, freeId, listedModels } from './api-draft'

/** The form that is open for one owner's APIs, if any. */
export const editorState = ({ routes }: ApiOwner) =>
  stateWithAnswers(`form${routes.save.path}`, () => ({ form: undefined as ApiDraft | undefined }))

export const testApi = (form: ApiDraft, { ask, routes }: ApiOwner) => {
  const { test: work, fields } = form
  return work.run(async () => {
    const { id, kind, protocol, baseUrl, apiKey } = fields
    const answer = await ask(routes.probe, { id, kind, protocol, baseUrl, apiKey })
    if (!answer.ok) return { text: refusalText(answer) ?? t('Falhou.'), look: 'says-bad' }
    const { models = [], aviso } = answer
    if (form.test !== work) return undefined
    if (models.length) fields.models = models.join(', ')
    else form.advanced = true
    return models.length
      ? { text: t('Chave válida — {n} modelo(s) encontrado(s).', { n: models.length }), look: 'says-good' }
      : { text: t(aviso || 'Chave válida.'), look: 'says-warn' }
  }, t('Testando...'))
}

export const openApi = (owner: ApiOwner, record?: ModelProvider) => {
  editorState(owner).form = draftOf(record)
  redraw(() => {
    const form = document.querySelector('.api-editor')
    form?.scrollIntoView({ block: 'nearest', behavior: 'smooth' })
    form?.querySelector<HTMLElement>('select, input')?.focus({ preventScroll: true })
  })
}

/** Closes the form, and moves the focus to the row in its place, or to the button that adds an API. */
export const closeApi = (editor: ReturnType<typeof editorState>) => {
  const form = document.querySelector('.api-editor')
  const list = form?.parentElement
  const index = list && [...list.children].indexOf(form!)
  editor.form = undefined
  redraw(() => {
    const next = list?.children[index!] ?? list?.parentElement?.querySelector('.api-add')
    next?.querySelector('button')?.focus()
  })
}

export const saveApi = (form: ApiDraft, owner: ApiOwner) => {
  const editor = editorState(owner)
  return form.save.run(async () => {
    const isSaved = await runOrAlert(async () => {
      const stored = await owner.stored()
      const fields = fieldsToSave(form, stored)
      const typedId = fields.id.trim().toLowerCase()
      // A new API must not replace another one, which has its own key, even if another window has just added that.
      const id = form.editedId || (form.sentAs[typedId] ?? freeId(typedId, [...stored, ...owner.apis()]))
      const models = listedModels({ fields })
      const record = { ...fields, id, models, defaultModel: defaultModelOf({ fields }) }
      await owner.ask(owner.routes.save, record).catch(error => {
        if (error.isOffline) form.sentAs[typedId] = id
        throw error
      })
      await invalidateUserFeatures()
      await owner.refresh()
    })
    if (isSaved && editor.form === form) closeApi(editor)
    if (isSaved) coopToast(t(owner.savedNotice))
    return undefined
  })
}
