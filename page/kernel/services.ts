/**
 * What features offer to the folders that may not import them: the kernel, and those that every prompt passes through. A feature
 * sets its entry when it loads. Until then the entry is absent, so callers write `services.coop?.withdraw(thread)`.
 *
 *     declare module '../kernel/services' { interface Services { coop?: typeof coop } }
 *     services.coop = coop
 */
// biome-ignore lint/suspicious/noEmptyInterface: features fill it
export interface Services {}

export const services: Services = {}
