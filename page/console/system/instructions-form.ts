import {
  type Instructions,
  type OrganisationProfile,
  readInstructions,
  readProfile,
  saveInstructions,
  saveProfile,
  suggestInstructions,
} from '../../../common/console/organisations'
import { callService, refusalText } from '../../account/call-service'
import { newSource } from '../../account/source'
import { appendOnce } from '../../chat/prompt'
import { focusUnlessTyping } from '../../kernel/focus'
import { t } from '../../kernel/language'
import { redraw } from '../../kernel/markup'
import { ownState, state } from '../../kernel/state'
import { invalidateUserFeatures } from '../../models/features'
import { sendChange } from '../company/change'
import { lastingEdit } from '../company/record-edit'
import { seesPlatform, viewedScope } from '../company/role'
import { saveMerged } from '../company/save-merged'

/** The organisation whose instructions a SuperAdmin edits; empty for the platform's. */
export const editedOrganisation = ownState('instructions', () => ({ orgId: '' }))

const scope = () => viewedScope(editedOrganisation.orgId)

/** The stored instructions. `company` is the organisation's profile, or a text if that failed to load; null for the platform. */
export const instructions = () => {
  const place = scope()
  const isPlatform = seesPlatform() && !editedOrganisation.orgId
  return newSource(`instructions/${editedOrganisation.orgId}`, async () => {
    const [{ texto, ativo, herdado }, company] = await Promise.all([
      callService(readInstructions, place),
      isPlatform ? null : callService(readProfile, place).catch(error => (error as Error).message),
    ])
    return { text: { texto, ativo }, herdado, company }
  })
}

export const profileForm = () => lastingEdit<OrganisationProfile>(`profile/${editedOrganisation.orgId}`)
export const textForm = () => lastingEdit<Instructions>(`text/${editedOrganisation.orgId}`)

export const enterInstructions = () => {
  for (const form of [profileForm(), textForm()]) if (!form.hasChanges) form.work.forget()
  return instructions().load()
}

export const salvarPerfilEmpresa = () => {
  const form = profileForm()
  const place = scope()
  return form.work.run(async () => {
    const sent = structuredClone(form.now)
    const saved = await saveMerged(
      form.before,
      sent,
      (profile, from) => sendChange(saveProfile, { ...profile, from, ...place }),
      ({ site, setor, tamanho, times }) =>
        [site, setor, tamanho, times.map(one => t(one)).join(', ')].filter(Boolean).join('\n'),
    )
    if (!saved) return undefined
    form.markSaved(sent, saved)
    return { text: t('Perfil salvo.'), look: 'says-good' }
  })
}

/** Has the service draft instructions, and adds the draft to the form. Nothing is saved yet. */
export const sugerirInstrucoes = (nome: string) => {
  const text = textForm()
  const form = profileForm()
  return form.work.run(async () => {
    const answer = await sendChange(suggestInstructions, { nome, ...form.now, ...scope() })
    if (!answer.ok) return { text: refusalText(answer) ?? t('Não consegui gerar.'), look: 'says-bad' }
    text.now.texto = appendOnce(text.now.texto, answer.rascunho)
    if (textForm() === text) redraw(() => focusUnlessTyping(document.querySelector<HTMLElement>('#instructionsText')))
    return {
      text: answer.leuOSite
        ? t('Rascunho pronto — LEIA e ajuste antes de salvar.')
        : t('Rascunho pronto (não consegui ler o site; escrito só com o que você preencheu). LEIA antes de salvar.'),
      look: 'says-warn',
    }
  }, t('Lendo o site e escrevendo...'))
}

export const salvarAdminPrompt = () => {
  const form = textForm()
  const { load } = instructions()
  const place = scope()
  return form.work.run(async () => {
    const { featuresEpoch: epoch } = state
    const typed = { ...form.now }
    const saved = await saveMerged(
      form.before,
      { ...typed, texto: typed.texto.trim() && typed.texto },
      (text, from) => sendChange(saveInstructions, { ...text, from, ...place }),
      ({ texto }) => texto,
    )
    if (!saved) return undefined
    form.markSaved(typed, saved)
    // This page's conversations use the new instructions at once.
    if (epoch === state.featuresEpoch) await invalidateUserFeatures()
    // If the text was removed, the inherited one applies, which has to be loaded.
    await load()
    const { texto, ativo } = saved
    if (!texto) return { text: t('Instruções removidas.') }
    if (!ativo) return { text: t('Salvo, mas desativado — não vai nas mensagens.'), look: 'says-warn' }
    return { text: t('Salvo e ATIVO ({n} caracteres).', { n: texto.length }), look: 'says-good' }
  })
}
