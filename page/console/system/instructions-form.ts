import {
  type OrganisationProfile,
  readInstructions,
  readProfile,
  saveInstructions,
  saveProfile,
  suggestInstructions,
} from '../../../common/console/organisations'
import { ask, refusalText } from '../../account/ask'
import { sure } from '../../kernel/dialog'
import { leadFocus } from '../../kernel/focus'
import { t } from '../../kernel/language'
import { redraw } from '../../kernel/markup'
import { accountState, state } from '../../kernel/state'
import { invalidateUserFeatures } from '../../models/features'
import { seesPlatform, viewedScope } from '../company/role'
import { change, newSource } from '../company/source'

interface Said {
  text: string
  look: '' | 'says-good' | 'says-warn' | 'says-bad'
}

/** What stands in the form. It outlives a look at another tab, since nobody writes such a text twice. */
export interface InstructionsForm {
  isPlatform: boolean
  /** The text that was stored when the form was filled, or by this form since. */
  stored: string
  texto: string
  ativo: boolean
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
    return { isPlatform, stored: texto, texto, ativo, herdado, company, unsaved: {} }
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

export const salvarPerfilEmpresa = (form: InstructionsForm, perfil: OrganisationProfile) =>
  work('profile', '', async () => {
    form.unsaved.profile = false
    await change(saveProfile, { ...perfil, ...scope() }).catch(error => {
      form.unsaved.profile = true
      throw error
    })
    return { text: t('Perfil salvo.'), look: 'says-good' }
  })

/** Writes a first version into the form. The person reads it, and saves it or not. */
export const sugerirInstrucoes = (form: InstructionsForm, nome: string, perfil: OrganisationProfile) =>
  work('profile', t('Lendo o site e escrevendo...'), async () => {
    const answer = await change(suggestInstructions, { nome, ...perfil, ...scope() })
    if (!answer.ok) return { text: refusalText(answer) ?? t('Não consegui gerar.'), look: 'says-bad' }
    form.texto = answer.rascunho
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

/** Whether the text may take the place of the stored one. Nobody overwrites what another administrator wrote meanwhile unseen. */
const mayReplace = async ({ stored }: InstructionsForm, texto: string, of: ReturnType<typeof scope>) => {
  const now = (await ask(readInstructions, of)).texto
  if (now === stored || now === texto) return true
  const question = t('Estas instruções mudaram enquanto você escrevia. Agora elas são:\n\n{texto}', {
    texto: now || t('(vazias)'),
  })
  return sure(question, t('Substituir pelas minhas'), true)
}

export const salvarAdminPrompt = (form: InstructionsForm) =>
  work('text', '', async () => {
    const { featuresEpoch: epoch } = state
    const of = scope()
    const { texto, ativo } = form
    if (!(await mayReplace(form, texto, of))) return { text: t('Ainda não salvo.'), look: '' }
    const saved = await change(saveInstructions, { texto, ativo, ...of })
    form.stored = texto.trim() && texto
    if (form.texto === texto && form.ativo === ativo) form.unsaved.text = false
    // They reach the conversations of this page at once.
    if (epoch === state.featuresEpoch) await invalidateUserFeatures()
    form.herdado = ''
    if (!saved.tamanho) {
      // What holds in their place. If it can't be asked now, the next visit tells it.
      form.herdado = await ask(readInstructions, of).then(
        now => now.herdado,
        () => '',
      )
      return { text: t('Instruções removidas.'), look: '' }
    }
    if (!saved.ativo) return { text: t('Salvo, mas desativado — não vai nas mensagens.'), look: 'says-warn' }
    return { text: t('Salvo e ATIVO ({n} caracteres).', { n: saved.tamanho }), look: 'says-good' }
  })
