/**
 * What each feature offers to those that may not import it: the kernel, and the road of a prompt. A feature fills its
 * entry when it loads; one that is missing is just absent, so callers write `services.coop?.withdraw(thread)`.
 *
 *     declare module '../kernel/services' { interface Services { coop?: typeof coop } }
 *     services.coop = coop
 */
// biome-ignore lint/suspicious/noEmptyInterface: features fill it
export interface Services {}

export const services: Services = {}
