import type { EngineError } from '../../../common/coding'
import { FILE_NOT_FOUND, INTERRUPTED, INVALID_CALL, WITHDRAWN } from '../failure'
import { newId } from '../id'
import { sendEvent } from '../session'
import { parsePatch } from './patch'
import type { OpencodeSession } from './session'
import { type Call, calledTool } from './steps'

/** A call of a tool, with its state as opencode reports it. */
export interface CallPart {
  type: 'tool'
  messageID: string
  callID: string
  tool: string
  state: {
    status: 'pending' | 'running' | 'completed' | 'error'
    input: Call['args']
    error?: string
    /** A command's exit code, null if it was killed, and the path of a file with the whole of a long result. */
    metadata?: { exit?: number | null; outputPath?: string }
  }
}

/** Identifies a call among all of a session and its subagents, which may use the same ids. */
export const callKey = (sessionID: string, callID: string) => `${sessionID} ${callID}`

const PATCH_TOOLS = { Add: 'write', Update: 'edit', Delete: 'delete' }

/** The steps as which a call is reported: a patch has one for each file. */
const reportedSteps = (call: Call): [tool: string, input: Call['args']][] => {
  const parts = call.tool === 'apply_patch' ? parsePatch(`${call.args.patchText}`) : []
  if (!parts.length) return [[calledTool(call), call.args]]
  return parts.map(({ kind, filePath, movesTo = filePath }) => [PATCH_TOOLS[kind], { filePath: movesTo }])
}

/** Reports the beginning of a call, but only once. Its steps get new ids, since models may use the same ones in each reply. */
export const reportCallStart = (session: OpencodeSession, key: string, call: Call) => {
  if (session.calls.has(key)) return
  // opencode reports the end of the text before a call only after the call.
  for (const { stream } of session.parts.values()) stream.pause()
  const steps = reportedSteps(call).map(([tool, input]) => {
    const callID = newId('call')
    sendEvent(session, 'session.next.tool.called', { callID, tool, title: tool, input, args: input })
    return callID
  })
  session.calls.set(key, steps)
}

/**
 * Why a call failed by itself, if it did. opencode writes its errors for models, so people read other words about invalid calls
 * and missing files.
 */
const failureIn = ({ tool, state: { status, input, error = '' } }: CallPart): EngineError | undefined => {
  if (tool === 'invalid') return { message: `${input.error}`, words: INVALID_CALL }
  if (status === 'error')
    return { message: error, words: error.startsWith('File not found') ? FILE_NOT_FOUND : undefined }
}

/** Reports the end of a call, whether it succeeded or not. */
export const reportCallEnd = (session: OpencodeSession, key: string, part: CallPart) => {
  const { exit } = part.state.metadata ?? {}
  const code = exit === null ? 1 : exit
  // opencode reports stopped calls as completed.
  const stopped = [INTERRUPTED, WITHDRAWN].find(why => why === session.failure)
  const error = stopped ?? session.refused.get(key) ?? failureIn(part)
  for (const callID of session.calls.get(key) ?? []) {
    if (error) sendEvent(session, 'session.next.tool.failed', { callID, error })
    else sendEvent(session, 'session.next.tool.success', { callID, ...(code && { code }) })
  }
  session.calls.delete(key)
  session.refused.delete(key)
}
