import { setTimeout as wait } from 'node:timers/promises'

/** Most APIs limit the requests per minute. */
const MINUTE = 60_000
/** Milliseconds without a refusal after which an API counts as one without limits. */
const MEMORY = 3_600_000

/** When an API last refused a request as one too many, until when it takes none, and when it was last asked, in ms. */
interface Limit {
  since: number
  until: number
  asked: number
}

const limits = new Map<string, Limit>()
/** The most entries of `limits`: people can add APIs of their own, with any number of models. */
const MOST = 1000

const limitOf = (api: string) => {
  const limit = limits.get(api)
  if (!limit || limit.since + MEMORY > Date.now()) return limit
  limits.delete(api)
}

/** Notes that an API takes no requests for the next `seconds`. */
export const limit = (api: string, seconds: number) => {
  const now = Date.now()
  limits.set(api, { since: now, until: now + seconds * 1000, asked: limitOf(api)?.asked ?? now })
  if (limits.size > MOST) limits.delete(limits.keys().next().value!)
}

/** If an API has limits, waits until it takes requests again, at least `least` seconds. `tell` gets the seconds beforehand. */
export const rest = async (api: string, tell?: (seconds: number) => void, signal?: AbortSignal, least = 0) => {
  const limit = limitOf(api)
  if (!limit) return
  const left = Math.max(limit.until - Date.now(), least * 1000)
  if (left > 0) {
    tell?.(Math.ceil(left / 1000))
    await wait(left, undefined, { signal })
  }
  limit.asked = Date.now()
}

/** Seconds for which an API with limits gets no background requests, so that a person's next question gets through. */
export const reserved = (api: string) => {
  const { until = 0, asked = 0 } = limitOf(api) ?? {}
  return Math.max(0, Math.ceil((Math.max(until, asked + MINUTE) - Date.now()) / 1000))
}
