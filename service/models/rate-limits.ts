import { setTimeout as wait } from 'node:timers/promises'

/** Most APIs limit the requests per minute. */
const MINUTE = 60_000
/** Milliseconds without a refusal after which an API counts as one without limits. */
const FORGET_LIMIT_MS = 3_600_000

/** When an API last refused a request as one too many, until when it takes none, and when it was last asked, in ms. */
interface Limit {
  since: number
  until: number
  asked: number
}

const limits = new Map<string, Limit>()
/** The most entries of `limits`: people can add APIs of their own, with any number of models. */
const MAX_LIMITS = 1000

const limitOf = (apiAndModel: string) => {
  const limit = limits.get(apiAndModel)
  if (!limit || limit.since + FORGET_LIMIT_MS > Date.now()) return limit
  limits.delete(apiAndModel)
}

/** Notes that an API takes no requests for the next `seconds`. */
export const noteLimit = (apiAndModel: string, seconds: number) => {
  const now = Date.now()
  limits.set(apiAndModel, { since: now, until: now + seconds * 1000, asked: limitOf(apiAndModel)?.asked ?? now })
  if (limits.size > MAX_LIMITS) limits.delete(limits.keys().next().value!)
}

/** If an API has limits, waits until it takes requests again, at least `minSeconds`. `onWait` gets the seconds beforehand. */
export const waitForLimit = async (
  apiAndModel: string,
  onWait?: (seconds: number) => void,
  signal?: AbortSignal,
  minSeconds = 0,
) => {
  const limit = limitOf(apiAndModel)
  if (!limit) return
  const waitMs = Math.max(limit.until - Date.now(), minSeconds * 1000)
  if (waitMs > 0) {
    onWait?.(Math.ceil(waitMs / 1000))
    await wait(waitMs, undefined, { signal })
  }
  limit.asked = Date.now()
}

/** Seconds for which an API with limits gets no background requests, so that a person's next question gets through. */
export const sideJobDelay = (apiAndModel: string) => {
  const { until = 0, asked = 0 } = limitOf(apiAndModel) ?? {}
  return Math.max(0, Math.ceil((Math.max(until, asked + MINUTE) - Date.now()) / 1000))
}
