/** Set by page/sync. */
export const clock = {
  /** How far the service's clock is ahead of this device's, in ms. */
  offset: 0,
  /** The earliest time that `now` returns: right after the account's last erasure, so that newer data is also dated later. */
  least: 0,
}

/** The time that all devices of an account agree on. */
export const now = () => Math.max(Date.now() + clock.offset, clock.least)
