/**
 * Everything that the page shows. Code changes these fields in place, then saves and redraws. What can be derived from other
 * fields isn't stored, and variables of modules hold only caches and running work.
 *
 * A field that several modules need is declared by the one that owns it:
 *
 *     declare module '../kernel/state' { interface State { threads: Thread[] } }
 *     accountState(() => ({ threads: [] }))
 *
 * Fields that only one module needs, such as those of a form, get an object of their own:
 *
 *     const form = ownState('newThread', () => ({ typedTitle: '' }))
 */
// biome-ignore lint/suspicious/noEmptyInterface: modules fill it
export interface State {}

export const state = {} as State

const initialStates: (() => Partial<State>)[] = []

/** Adds fields that belong to the device and survive a sign-out. */
export const deviceState = <Own>(fields: Partial<State> & Own) => Object.assign(state, fields)

/** Adds fields that belong to the signed-in account: a sign-out resets them to what `initialState` returns. */
export const accountState = (initialState: () => Partial<State>) => {
  initialStates.push(initialState)
  Object.assign(state, initialState())
}

/** Like `accountState`, for fields that only one module needs: returns them as an object, which is in `state` under `name`. */
export const ownState = <T extends object>(name: string, initialState: () => T): T => {
  const own = initialState()
  accountState(() => ({ [name]: Object.assign(own, initialState()) }))
  return own
}

export const clearAccountState = () => {
  for (const initialState of initialStates) Object.assign(state, initialState())
}
