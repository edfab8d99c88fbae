/** The sync keeps both. */
export const clock = {
  /** How far the service's clock is from this device's, in ms. */
  offset: 0,
  /** No time is earlier, however wrong the clocks are: what comes after the erasing of the account is later than that. */
  least: 0,
}

/** The time that all devices of an account agree on. */
export const now = () => Math.max(Date.now() + clock.offset, clock.least)
