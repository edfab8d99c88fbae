import type { EngineError } from '../../../common/coding'
import { BROKEN, GONE, INTERRUPTED, WITHDRAWN } from '../failure'
import { newId } from '../id'
import { tell } from '../session'
import { partsOf } from './patch'
import type { OutsideSession } from './session'
import { type Call, meantBy } from './steps'

/** A call, as the program tells how it stands. */
export interface CallPart {
  type: 'tool'
  messageID: string
  callID: string
  tool: string
  state: {
    status: 'pending' | 'running' | 'completed' | 'error'
    input: Call['args']
    error?: string
    /** The code of a command, null for one that was ended, and the file that holds all of a long result. */
    metadata?: { exit?: number | null; outputPath?: string }
  }
}

/** How a call is known in all of a session, whose helpers begin their ids anew. */
export const callKey = (sessionID: string, callID: string) => `${sessionID} ${callID}`

const PATCHED = { Add: 'write', Update: 'edit', Delete: 'delete' }

/** What a call is told as: a patch is a step for each of its files. */
const toldAs = (call: Call): [tool: string, input: Call['args']][] => {
  const parts = call.tool === 'apply_patch' ? partsOf(`${call.args.patchText}`) : []
  if (!parts.length) return [[meantBy(call), call.args]]
  return parts.map(({ kind, filePath, movesTo = filePath }) => [PATCHED[kind], { filePath: movesTo }])
}

/** A call begins. It may be told in more than one way, and models may begin their ids anew in each reply. */
export const tellCalled = (session: OutsideSession, key: string, call: Call) => {
  if (session.calls.has(key)) return
  // The program ends the words that announce a call only behind it.
  for (const { speech } of session.parts.values()) speech.pause()
  const steps = toldAs(call).map(([tool, input]) => {
    const callID = newId('call')
    tell(session, 'session.next.tool.called', { callID, tool, title: tool, input, args: input })
    return callID
  })
  session.calls.set(key, steps)
}

/** Why a call failed by itself, if it did: the program's own words are for models, and in their language. */
const failureIn = ({ tool, state: { status, input, error = '' } }: CallPart): EngineError | undefined => {
  if (tool === 'invalid') return { message: `${input.error}`, words: BROKEN }
  if (status === 'error') return { message: error, words: error.startsWith('File not found') ? GONE : undefined }
}

/** A call has ended, in whatever way. */
export const tellEnded = (session: OutsideSession, key: string, part: CallPart) => {
  const { exit } = part.state.metadata ?? {}
  const code = exit === null ? 1 : exit
  // What was stopped counts as done for the program.
  const stopped = [INTERRUPTED, WITHDRAWN].find(why => why === session.failure)
  const error = stopped ?? session.refused.get(key) ?? failureIn(part)
  for (const callID of session.calls.get(key) ?? []) {
    if (error) tell(session, 'session.next.tool.failed', { callID, error })
    else tell(session, 'session.next.tool.success', { callID, ...(code && { code }) })
  }
  session.calls.delete(key)
  session.refused.delete(key)
}
