/**
 * Everything the page shows, as plain fields that are changed in place and followed by a save and a redraw. What can be
 * worked out from others is no field, and a variable of a module holds only a cache or work that runs.
 *
 * Each subject declares the fields that others need beside its code:
 *
 *     declare module '../kernel/state' { interface State { threads: Thread[] } }
 *     accountState(() => ({ threads: [] }))
 *
 * What nobody else needs, such as what stands in a form, it keeps for itself:
 *
 *     const form = ownState('newThread', () => ({ typedTitle: '' }))
 */
// biome-ignore lint/suspicious/noEmptyInterface: subjects fill it
export interface State {}

export const state = {} as State

const beginnings: (() => Partial<State>)[] = []

/** Fields that belong to the device and outlive an account. */
export const deviceState = <Own>(fields: Partial<State> & Own) => Object.assign(state, fields)

/** Fields that belong to the signed-in account: a logout puts them back to how they began. */
export const accountState = (begin: () => Partial<State>) => {
  beginnings.push(begin)
  Object.assign(state, begin())
}

/** The same for what one subject keeps for itself. It has its type from how it begins, and stands in `state` under its name. */
export const ownState = <T extends object>(name: string, begin: () => T): T => {
  const own = begin()
  accountState(() => ({ [name]: Object.assign(own, begin()) }))
  return own
}

export const clearAccountState = () => {
  for (const begin of beginnings) Object.assign(state, begin())
}
