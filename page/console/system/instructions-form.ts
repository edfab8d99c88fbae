import {
  type Instructions,
  type OrganisationProfile,
  readInstructions,
  readProfile,
  saveInstructions,
  saveProfile,
  suggestInstructions,
} from '../../../common/console/organisations'
import { ask, refusalText } from '../../account/ask'
import { newSource } from '../../account/source'
import { below } from '../../chat/prompt'
import { leadFocus } from '../../kernel/focus'
import { t } from '../../kernel/language'
import { redraw } from '../../kernel/markup'
import { ownState, state } from '../../kernel/state'
import { invalidateUserFeatures } from '../../models/features'
import { change } from '../company/change'
import { editedAs } from '../company/edited'
import { seesPlatform, viewedScope } from '../company/role'
import { saveOver } from '../company/saving'

/** The organisation whose instructions a SuperAdmin writes; empty for the platform's. */
export const chosen = ownState('instructions', () => ({ orgId: '' }))

const scope = () => viewedScope(chosen.orgId)

/** What is stored. Only organisations have a profile; a text tells why theirs can't be shown. */
export const instructions = () => {
  const of = scope()
  const isPlatform = seesPlatform() && !chosen.orgId
  return newSource(`instructions/${chosen.orgId}`, async () => {
    const [{ texto, ativo, herdado }, company] = await Promise.all([
      ask(readInstructions, of),
      isPlatform ? null : ask(readProfile, of).catch(error => (error as Error).message),
    ])
    return { text: { texto, ativo }, herdado, company }
  })
}

export const profileForm = () => editedAs<OrganisationProfile>(`profile/${chosen.orgId}`)
export const textForm = () => editedAs<Instructions>(`text/${chosen.orgId}`)

export const enterInstructions = () => {
  for (const form of [profileForm(), textForm()]) if (!form.isTyped) form.work.forget()
  return instructions().load()
}

export const salvarPerfilEmpresa = () => {
  const form = profileForm()
  const of = scope()
  return form.work.run(async () => {
    const sent = structuredClone(form.now)
    const saved = await saveOver(
      form.before,
      sent,
      (profile, from) => change(saveProfile, { ...profile, from, ...of }),
      ({ site, setor, tamanho, times }) =>
        [site, setor, tamanho, times.map(one => t(one)).join(', ')].filter(Boolean).join('\n'),
    )
    if (!saved) return undefined
    form.settle(sent, saved)
    return { text: t('Perfil salvo.'), look: 'says-good' }
  })
}

/** Writes a first version into the form. The person reads it, and saves it or not. */
export const sugerirInstrucoes = (nome: string) => {
  const text = textForm()
  const form = profileForm()
  return form.work.run(async () => {
    const answer = await change(suggestInstructions, { nome, ...form.now, ...scope() })
    if (!answer.ok) return { text: refusalText(answer) ?? t('Não consegui gerar.'), look: 'says-bad' }
    text.now.texto = below(text.now.texto, answer.rascunho)
    if (textForm() === text) redraw(() => leadFocus(document.querySelector<HTMLElement>('#instructionsText')))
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
  const of = scope()
  return form.work.run(async () => {
    const { featuresEpoch: epoch } = state
    const typed = { ...form.now }
    const saved = await saveOver(
      form.before,
      { ...typed, texto: typed.texto.trim() && typed.texto },
      (text, from) => change(saveInstructions, { ...text, from, ...of }),
      ({ texto }) => texto,
    )
    if (!saved) return undefined
    form.settle(typed, saved)
    // They reach the conversations of this page at once.
    if (epoch === state.featuresEpoch) await invalidateUserFeatures()
    // Without any, something else holds in their place.
    await load()
    const { texto, ativo } = saved
    if (!texto) return { text: t('Instruções removidas.') }
    if (!ativo) return { text: t('Salvo, mas desativado — não vai nas mensagens.'), look: 'says-warn' }
    return { text: t('Salvo e ATIVO ({n} caracteres).', { n: texto.length }), look: 'says-good' }
  })
}
