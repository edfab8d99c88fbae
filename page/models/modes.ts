import type { AiMode, AiModeChoice, ChoiceLevels, Choices } from '../../common/models'
import { accountState, state } from '../kernel/state'
import { newTable, type Row } from '../kernel/table'
import { modeloCatalogoValido } from './providers'

declare module '../kernel/state' {
  interface State {
    /** The choices of the person, their organisation and the platform, as the service returned them. */
    aiModosRaw: Partial<ChoiceLevels>
  }
}
accountState(() => ({ aiModosRaw: {} }))

const choice = (level: Choices | undefined, mode: AiMode): AiModeChoice | null => {
  const chosen = level?.[mode]
  return chosen?.p ? chosen : null
}

/** Kinds of work, other than conversations, for which people can choose a separate model. The labels are Portuguese. */
export const aiModes = newTable<Row & { name: AiMode; label: string }>()
aiModes.add(
  { name: 'analise', order: 10, label: 'Análise da base de conhecimento' },
  { name: 'estrutura', order: 20, label: 'Modo Estrutura' },
)

/** What a mode falls back to when the person chose nothing. */
export const inheritedAiMode = (mode: AiMode) =>
  choice(state.aiModosRaw.org, mode) ?? choice(state.aiModosRaw.platform, mode)

/**
 * The API (`p`) and model (`m`) for a kind of work: the person's choice, or else the organisation's or the platform's. Both are
 * empty if nobody chose, or if the chosen API is gone. A model that is gone is replaced by a valid one of the same API.
 */
export const aiModo = (mode: AiMode): AiModeChoice => {
  const chosen = choice(state.aiModosRaw.user, mode) ?? inheritedAiMode(mode) ?? { p: '', m: '' }
  if (!state.llmProviders) return chosen
  const provider = state.localSettings.providers.find(one => one.provider === chosen.p)
  if (!provider) return { p: '', m: '' }
  return { p: chosen.p, m: chosen.m && modeloCatalogoValido(provider, chosen.m) }
}
