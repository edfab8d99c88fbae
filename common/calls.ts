import { parseJson } from './json'
import { newJsonScan } from './json-scan'
import { isRecord } from './record'
import { beginning } from './text'

/** A model's request to run a tool. */
export interface ToolCall {
  id: string
  type: 'function'
  /** `arguments` is JSON text, exactly as the model wrote it. */
  function: { name: string; arguments: string; [field: string]: unknown }
  /** Some vendors add signatures, here or beside the name, and expect them back with the next request. */
  [field: string]: unknown
}

/** A streamed piece of the call number `index`. Only a call's first piece has its id and name. */
export interface CallPiece {
  index: number
  id?: string
  type?: 'function'
  function: { name?: string; arguments: string; [field: string]: unknown }
  [field: string]: unknown
}

/** Reads a call's arguments, which come as an object or as JSON text. Null if they are neither. */
export const argumentsOf = (given: unknown) => {
  const args = typeof given === 'string' ? parseJson(given.trim() || '{}') : (given ?? {})
  return isRecord(args) ? args : null
}

/** Cuts a tool's result to the `room` that is left in the turn: the model reads all results again at each step. */
export const truncateResult = (result: string, room: number) => {
  if (room <= 0)
    return 'Resultado descartado: o orçamento de resultados deste turno esgotou. Prossiga com o que já obteve.'
  return result.length > room ? `${beginning(result, room)}\n[resultado truncado por limite do turno]` : result
}

/** The most calls taken from one answer; the rest is dropped, and the model never learns of them. */
const MAX_CALLS = 200

/**
 * Assembles streamed tool calls, however the vendor sends them: numbered, all with the number 0 or without any; with id and name
 * once, in each piece, or as null. A piece with a name begins a new call if its id or name differs from the call before, or if
 * the arguments of that call are complete.
 */
export const newCallPieceReader = () => {
  const calls: { id: string; given: string; index?: number; name: string; scan: ReturnType<typeof newJsonScan> }[] = []
  let isFull = false
  const uniqueId = (given: string) => {
    // Some vendors refuse a conversation in which an id occurs twice.
    let id = given || `call_${Math.random().toString(36).slice(2, 10)}`
    while (calls.some(call => call.id === id)) id += '_'
    return id
  }
  /** Returns null for anything that isn't a piece of a call. */
  return (piece: unknown): CallPiece | null => {
    if (!isRecord(piece)) return null
    const { index: number, id, type: _, function: called, ...pieceFields } = piece
    const { name, arguments: args, ...functionFields } = isRecord(called) ? called : {}
    const index = typeof number === 'number' ? number : undefined
    const given = typeof id === 'string' ? id : ''
    const text = typeof args === 'string' ? args : args ? JSON.stringify(args) : ''
    const hasIndex = (call: (typeof calls)[number]) => index === undefined || call.index === index
    let call = (given && calls.findLast(one => one.given === given && hasIndex(one))) || calls.findLast(hasIndex)
    const isNext =
      !call ||
      (given && call.given && given !== call.given) ||
      name !== call.name ||
      (text && call.scan.deepest && call.scan.depth <= 0)
    const isNamed = typeof name === 'string' && !!name
    if (isNamed && isNext) {
      isFull = calls.length === MAX_CALLS
      if (isFull) return null
      call = { id: uniqueId(given), given, index, name, scan: newJsonScan() }
      calls.push(call)
      call.scan.add(text)
      const firstPiece = {
        id: call.id,
        type: 'function' as const,
        function: { ...functionFields, name, arguments: text },
      }
      return { ...pieceFields, index: calls.length - 1, ...firstPiece }
    }
    if (!call || (isFull && index === undefined)) return null
    call.scan.add(text)
    return { ...pieceFields, index: calls.indexOf(call), function: { ...functionFields, arguments: text } }
  }
}
