/**
 * Everything the page shows, as plain fields that are changed in place and followed by a save and a redraw. What can be
 * worked out from others is no field, and a variable of a module holds only a cache or work that runs.
 *
 * Each subject declares its own fields beside its code:
 *
 *     declare module '../kernel/state' { interface State { threads: Thread[] } }
 *     accountState(() => ({ threads: [] }))
 *
 * Those that nobody else needs are known where they are made alone:
 *
 *     const own = accountState(() => ({ typedTitle: '' }))
 */
// biome-ignore lint/suspicious/noEmptyInterface: subjects fill it
export interface State {}

export const state = {} as State

const beginnings: (() => Partial<State>)[] = []

/** Fields that belong to the device and outlive an account. */
export const deviceState = <Own>(fields: Partial<State> & Own) => Object.assign(state, fields)

/** Fields that belong to the signed-in account: a logout puts them back to how they began. */
export const accountState = <Own>(begin: () => Partial<State> & Own) => {
  beginnings.push(begin)
  return Object.assign(state, begin())
}

/**
 * What one subject keeps for itself of an account, such as what stands in a form. It has its type from how it begins, and stands in
 * `state` under its name.
 */
export const ownState = <T extends object>(name: string, begin: () => T): T => {
  const own = begin()
  accountState(() => ({ [name]: Object.assign(own, begin()) }))
  return own
}

export const clearAccountState = () => {
  for (const begin of beginnings) Object.assign(state, begin())
}
