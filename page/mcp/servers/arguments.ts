import { isRecord } from '../../../common/record'

/** A tool's arguments, which people and models write as JSON; null for what is none. */
export const argumentsOf = (given: unknown) => {
  try {
    const args: unknown = typeof given === 'string' ? JSON.parse(given.trim() || '{}') : (given ?? {})
    return isRecord(args) ? args : null
  } catch {
    return null
  }
}
