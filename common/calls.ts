import { parsed } from './json'
import { isRecord } from './record'
import { newScan } from './scan'
import { beginning } from './text'

/** A tool that a model calls. */
export interface ToolCall {
  id: string
  type: 'function'
  /** The arguments are JSON, as the model wrote it. */
  function: { name: string; arguments: string; [field: string]: unknown }
  /** Some vendors sign their calls, here or beside the name, and want them back so. */
  [field: string]: unknown
}

/** A piece of the call with this number. Its first piece has the call's name and its id. */
export interface CallPiece {
  index: number
  id?: string
  type?: 'function'
  function: { name?: string; arguments: string; [field: string]: unknown }
  [field: string]: unknown
}

/** A call's arguments, which models write as JSON, and people too; null for what is none. */
export const argumentsOf = (given: unknown) => {
  const args = typeof given === 'string' ? parsed(given.trim() || '{}') : (given ?? {})
  return isRecord(args) ? args : null
}

/** As much of a call's result as a turn has room for: a model reads all of them again at every step. */
export const fitted = (result: string, room: number) => {
  if (room <= 0)
    return 'Resultado descartado: o orçamento de resultados deste turno esgotou. Prossiga com o que já obteve.'
  return result.length > room ? `${beginning(result, room)}\n[resultado truncado por limite do turno]` : result
}

/** Calls of one answer that are heard; the model learns of no others. It has hardly words for more. */
const MOST = 200

/**
 * Puts calls together whose pieces come in any vendor's way: numbered, all with the number 0 or without; with the id and the name
 * once, in each piece, or as null. Only what has a name begins a call: with another id or another name, or where the call
 * before it is whole.
 */
export const newCalls = () => {
  const calls: { id: string; given: string; index?: number; name: string; scan: ReturnType<typeof newScan> }[] = []
  let isFull = false
  const freeId = (given: string) => {
    // Some vendors take no id twice in a conversation.
    let id = given || `call_${Math.random().toString(36).slice(2, 10)}`
    while (calls.some(call => call.id === id)) id += '_'
    return id
  }
  /** Null for what is no piece of a call. */
  return (said: unknown): CallPiece | null => {
    if (!isRecord(said)) return null
    const { index: number, id, type: _, function: called, ...more } = said
    const { name, arguments: written, ...signed } = isRecord(called) ? called : {}
    const index = typeof number === 'number' ? number : undefined
    const given = typeof id === 'string' ? id : ''
    const text = typeof written === 'string' ? written : written ? JSON.stringify(written) : ''
    const isOfIt = (call: (typeof calls)[number]) => index === undefined || call.index === index
    let call = (given && calls.findLast(one => one.given === given && isOfIt(one))) || calls.findLast(isOfIt)
    const isNext =
      !call ||
      (given && call.given && given !== call.given) ||
      name !== call.name ||
      (text && call.scan.deepest && call.scan.depth <= 0)
    const isNamed = typeof name === 'string' && !!name
    if (isNamed && isNext) {
      isFull = calls.length === MOST
      if (isFull) return null
      call = { id: freeId(given), given, index, name, scan: newScan() }
      calls.push(call)
      call.scan.add(text)
      const begun = { id: call.id, type: 'function' as const, function: { ...signed, name, arguments: text } }
      return { ...more, index: calls.length - 1, ...begun }
    }
    if (!call || (isFull && index === undefined)) return null
    call.scan.add(text)
    return { ...more, index: calls.indexOf(call), function: { ...signed, arguments: text } }
  }
}
