import type { AiMode, AiModeChoice, ChoiceLevels, Choices } from '../../common/models'
import { accountState, state } from '../kernel/state'
import { newTable, type Row } from '../kernel/table'
import { modeloCatalogoValido } from './providers'

declare module '../kernel/state' {
  interface State {
    /** What the person, their organisation and the platform chose, as the service answered. */
    aiModosRaw: Partial<ChoiceLevels>
  }
}
accountState(() => ({ aiModosRaw: {} }))

const choice = (level: Choices | undefined, mode: AiMode): AiModeChoice | null => {
  const chosen = level?.[mode]
  return chosen?.p ? chosen : null
}

/** Kinds of work beside the conversation that may have an AI of their own, as people choose it. The labels are Portuguese. */
export const aiModes = newTable<Row & { name: AiMode; label: string }>()
aiModes.add(
  { name: 'analise', order: 10, label: 'Análise da base de conhecimento' },
  { name: 'estrutura', order: 20, label: 'Modo Estrutura' },
)

/** What a mode falls back to when the person chose nothing. */
export const inheritedAiMode = (mode: AiMode) =>
  choice(state.aiModosRaw.org, mode) ?? choice(state.aiModosRaw.platform, mode)

/**
 * The AI that serves a kind of work now: the first choice of person, organisation and platform. Both fields are empty
 * when nobody chose, or when the chosen API is gone; a model that is gone gives way to the API's valid one.
 */
export const aiModo = (mode: AiMode): AiModeChoice => {
  const chosen = choice(state.aiModosRaw.user, mode) ?? inheritedAiMode(mode) ?? { p: '', m: '' }
  if (!state.llmProviders) return chosen
  const provider = state.localSettings.providers.find(one => one.provider === chosen.p)
  if (!provider) return { p: '', m: '' }
  return { p: chosen.p, m: chosen.m && modeloCatalogoValido(provider, chosen.m) }
}
