import { t } from '../kernel/language'
import { redraw } from '../kernel/markup'
import { deviceState, state } from '../kernel/state'
import { initFirebase } from './hosted'

export type Step = 'authLogin' | 'authRegister' | 'authVerify'

/** The sign-in that covers the page until somebody is there. */
const gate = {
  shown: true,
  /** Fading out. */
  leaving: false,
  /** What the page is busy with; the panel rests meanwhile. */
  booting: '' as string | null,
  step: 'authLogin' as Step,
  error: '',
  success: '',
  /** What the step's button says while it works. */
  busy: '',
  /** Names of the password fields that show their text. */
  seen: [] as string[],
  strength: '' as '' | 'weak' | 'medium' | 'strong',
}

declare module '../kernel/state' {
  interface State {
    gate: typeof gate
    /** A device-only sign-up that waits for its code. A reload forgets it. */
    pendingVerification: { userId: number; email: string; code: string; expiresAt: number; sent: boolean } | null
  }
}
deviceState({ gate, pendingVerification: null })

/** Changes what the sign-in shows. */
export const set = (change: Partial<typeof state.gate>) => {
  Object.assign(state.gate, change)
  redraw()
}

/** Covers the page while something must finish first. */
export const boot = (text = t('Carregando…')) => set({ shown: true, leaving: false, booting: text })

export const hideGate = () => {
  set({ leaving: true })
  setTimeout(() => state.gate.leaving && set({ shown: false, leaving: false, booting: null, busy: '' }), 400)
}

/** An action that is under way goes on, and no other begins before it has ended. */
export const showAuthStep = (step: Step) => set({ step, error: '', success: '', seen: [], strength: '' })

export const showAuthScreen = () => {
  set({ shown: true, leaving: false, booting: null })
  showAuthStep('authLogin')
  // The client loads while the person types.
  requestAnimationFrame(() => setTimeout(initFirebase))
}
