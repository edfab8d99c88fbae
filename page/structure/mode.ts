import { icon } from '../kernel/icon'
import { t } from '../kernel/language'
import { html, redraw } from '../kernel/markup'
import { accountState, state } from '../kernel/state'
import { coopToast } from '../kernel/toast'
import { activeThread } from '../threads/thread'
import { plansIn } from './plan'
import { abrirTrilhaEstruturas } from './trail-dialog'

declare module '../kernel/state' {
  interface State {
    /** Whether prompts in all threads get a plan before an answer. A reload switches this off. */
    estruturaModeActive: boolean
  }
}
accountState(() => ({ estruturaModeActive: false }))

export const setEstruturaMode = (on: boolean) => {
  const was = state.estruturaModeActive
  state.estruturaModeActive = on
  redraw()
  if (was && !on && plansIn(activeThread()?.messages ?? []).length) return abrirTrilhaEstruturas(true)
  coopToast(
    on
      ? t('Modo Estrutura ligado — primeiro o plano, depois a execução. Fica ligado até você desligar.')
      : t('Modo Estrutura desligado.'),
  )
}

export const toggleEstruturaMode = () => setEstruturaMode(!state.estruturaModeActive)

export const structureSwitch = () => {
  const on = state.estruturaModeActive
  return html`<button
    class="chip structure-switch ${on ? 'accent' : ''}"
    title=${
      on
        ? t('Modo Estrutura ON — a IA estrutura antes de responder; fica ligado até você desligar (Ctrl+Shift+M)')
        : t('Modo Estrutura OFF: estruturar antes de responder (Ctrl+Shift+M)')
    }
    aria-pressed=${on}
    @click=${toggleEstruturaMode}
  >${icon('layers')}<span>Estrutura</span></button>`
}
