/** How far the service's clock is from this device's, in ms; the sync keeps it. */
export const clock = { offset: 0 }

/** The time that all devices of an account agree on. */
export const now = () => Date.now() + clock.offset
