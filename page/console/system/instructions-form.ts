import {
  type Instructions,
  type OrganisationProfile,
  readInstructions,
  readProfile,
  saveInstructions,
  saveProfile,
  suggestInstructions,
} from '../../../common/console/organisations'
import { changed, changedIn } from '../../../common/saved'
import { ask, refusalText } from '../../account/ask'
import { below } from '../../chat/prompt'
import { leadFocus } from '../../kernel/focus'
import { t } from '../../kernel/language'
import { redraw } from '../../kernel/markup'
import { accountState, state } from '../../kernel/state'
import { invalidateUserFeatures } from '../../models/features'
import { seesPlatform, viewedScope } from '../company/role'
import { saveOver } from '../company/saving'
import { change, newSource } from '../company/source'

interface Said {
  text: string
  look: '' | 'says-good' | 'says-warn' | 'says-bad'
}

/** What stands in the form. It outlives a look at another tab, since nobody writes such a text twice. */
export interface InstructionsForm extends Instructions {
  isPlatform: boolean
  /** What was stored when the form was filled, or by this form since. */
  stored: { text: Instructions; profile?: OrganisationProfile }
  /** What holds while there is no text of one's own. */
  herdado: string
  /** Only organisations have a profile; a text tells why theirs can't be shown. */
  company: { nome: string; perfil: OrganisationProfile } | string | null
  /** What the person changed and hasn't saved. */
  unsaved: { profile?: boolean; text?: boolean }
}

declare module '../../kernel/state' {
  interface State {
    /** The organisation whose instructions a SuperAdmin writes; empty for the platform's. */
    instructionsOf: string
    /** What came of the last work on a profile and on instructions. */
    instructionsSaid: { profile?: Said; text?: Said; busy?: boolean }
  }
}
accountState(() => ({ instructionsOf: '', instructionsSaid: {} }))

const scope = () => {
  if (!seesPlatform()) return viewedScope()
  return state.instructionsOf ? { orgId: state.instructionsOf } : {}
}

export const instructions = () => {
  const of = scope()
  const isPlatform = seesPlatform() && !state.instructionsOf
  return newSource(`instructions/${state.instructionsOf}`, async (): Promise<InstructionsForm> => {
    const [{ texto, ativo, herdado }, company] = await Promise.all([
      ask(readInstructions, of),
      isPlatform ? null : ask(readProfile, of).catch(error => (error as Error).message),
    ])
    const profile = company && typeof company === 'object' ? { ...company.perfil } : undefined
    return { isPlatform, stored: { text: { texto, ativo }, profile }, texto, ativo, herdado, company, unsaved: {} }
  })
}

export const enterInstructions = () => {
  const { unsaved } = instructions().value ?? {}
  const isTyped = unsaved?.profile || unsaved?.text
  if (!isTyped || !state.instructionsSaid.busy) state.instructionsSaid = {}
  return isTyped ? undefined : instructions().load()
}

/** The person changed something. What came of the last work is old news then. */
export const touch = (form: InstructionsForm, what: 'profile' | 'text') => {
  form.unsaved[what] = true
  instructions().value = form
  if (!state.instructionsSaid.busy) state.instructionsSaid = {}
  redraw()
}

/** Works on the form, and tells at `place` what came of it. */
const work = async (place: 'profile' | 'text', begun: string, task: () => Promise<Said>) => {
  const mine: typeof state.instructionsSaid = { [place]: { text: begun, look: '' }, busy: true }
  state.instructionsSaid = mine
  redraw()
  mine[place] = await task().catch((error): Said => ({ text: (error as Error).message, look: 'says-bad' }))
  mine.busy = false
  redraw()
}

/** Shows what is stored by now. What was typed since it was sent stays, and the answer says whether there is some. */
const take = <T extends object>(fields: T, sent: T, saved: T) => {
  Object.assign(fields, changedIn(saved, sent, fields))
  return Object.keys(changed(saved, fields)).length > 0
}

const notSaved = (): Said => ({ text: t('Ainda não salvo.'), look: '' })

export const salvarPerfilEmpresa = (form: InstructionsForm, perfil: OrganisationProfile) =>
  work('profile', '', async () => {
    const of = scope()
    const sent = { ...perfil }
    const saved = await saveOver(
      form.stored.profile!,
      sent,
      (profile, from) => change(saveProfile, { ...profile, from, ...of }),
      ({ site, setor, tamanho, times }) =>
        [site, setor, tamanho, times.map(one => t(one)).join(', ')].filter(Boolean).join('\n'),
    )
    if (!saved) return notSaved()
    form.stored.profile = saved
    form.unsaved.profile = take(perfil, sent, saved)
    return { text: t('Perfil salvo.'), look: 'says-good' }
  })

/** Writes a first version into the form. The person reads it, and saves it or not. */
export const sugerirInstrucoes = (form: InstructionsForm, nome: string, perfil: OrganisationProfile) =>
  work('profile', t('Lendo o site e escrevendo...'), async () => {
    const answer = await change(suggestInstructions, { nome, ...perfil, ...scope() })
    if (!answer.ok) return { text: refusalText(answer) ?? t('Não consegui gerar.'), look: 'says-bad' }
    form.texto = below(form.texto, answer.rascunho)
    form.unsaved.text = true
    if (instructions().value === form) {
      redraw(() => leadFocus(document.querySelector<HTMLElement>('#instructionsText')))
    }
    return {
      text: answer.leuOSite
        ? t('Rascunho pronto — LEIA e ajuste antes de salvar.')
        : t('Rascunho pronto (não consegui ler o site; escrito só com o que você preencheu). LEIA antes de salvar.'),
      look: 'says-warn',
    }
  })

export const salvarAdminPrompt = (form: InstructionsForm) =>
  work('text', '', async () => {
    const { featuresEpoch: epoch } = state
    const of = scope()
    const typed = { texto: form.texto, ativo: form.ativo }
    const sent = { ...typed, texto: typed.texto.trim() && typed.texto }
    const saved = await saveOver(
      form.stored.text,
      sent,
      (text, from) => change(saveInstructions, { ...text, from, ...of }),
      ({ texto }) => texto,
    )
    if (!saved) return notSaved()
    form.stored.text = saved
    const now = { texto: form.texto, ativo: form.ativo }
    form.unsaved.text = take(now, typed, saved)
    Object.assign(form, now)
    // They reach the conversations of this page at once.
    if (epoch === state.featuresEpoch) await invalidateUserFeatures()
    form.herdado = ''
    if (!saved.texto) {
      // What holds in their place. If it can't be asked now, the next visit tells it.
      form.herdado = await ask(readInstructions, of).then(
        now => now.herdado,
        () => '',
      )
      return { text: t('Instruções removidas.'), look: '' }
    }
    if (!saved.ativo) return { text: t('Salvo, mas desativado — não vai nas mensagens.'), look: 'says-warn' }
    return { text: t('Salvo e ATIVO ({n} caracteres).', { n: saved.texto.length }), look: 'says-good' }
  })
