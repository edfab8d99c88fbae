import { t } from '../kernel/language'
import { redraw } from '../kernel/markup'
import { deviceState, state } from '../kernel/state'
import { initFirebase } from './firebase'

export type Step = 'authLogin' | 'authRegister' | 'authVerify'

/** The sign-in screen, which covers the page until somebody is signed in. */
const gate = {
  shown: true,
  /** Fading out. */
  leaving: false,
  /** What the page is busy with, shown in place of the panel; null if the panel shows. */
  booting: '' as string | null,
  step: 'authLogin' as Step,
  error: '',
  success: '',
  /** The text on the step's button while its action runs, or else ''. */
  busy: '',
  /** Names of the password fields that show their text. */
  seen: [] as string[],
  strength: '' as '' | 'weak' | 'medium' | 'strong',
}

declare module '../kernel/state' {
  interface State {
    gate: typeof gate
    /** A sign-up that waits for its code, for an account on this device only. It is lost on reload. */
    pendingVerification: { userId: number; email: string; code: string; expiresAt: number; sent: boolean } | null
  }
}
deviceState({ gate, pendingVerification: null })

/** Changes what the sign-in shows. */
export const updateGate = (change: Partial<typeof state.gate>) => {
  Object.assign(state.gate, change)
  redraw()
}

/** Covers the page with a progress text while something has to finish first. */
export const showLoading = (text = t('Carregando…')) => updateGate({ shown: true, leaving: false, booting: text })

export const hideGate = () => {
  updateGate({ leaving: true })
  setTimeout(() => state.gate.leaving && updateGate({ shown: false, leaving: false, booting: null, busy: '' }), 400)
}

/** Shows a step of the sign-in. An action that runs goes on, and no other can start until it has ended. */
export const showAuthStep = (step: Step) => updateGate({ step, error: '', success: '', seen: [], strength: '' })

export const showAuthScreen = () => {
  updateGate({ shown: true, leaving: false, booting: null })
  showAuthStep('authLogin')
  // The hosted client loads while the person types.
  requestAnimationFrame(() => setTimeout(initFirebase))
}
