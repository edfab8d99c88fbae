import type { EngineError, EngineEvent, TranslatableText } from '../../../common/coding'
import { isRecord } from '../../../common/record'
import { codeRelativo } from '../tool-line'

const MAX_TEXT_CHARS = 20_000

const text = (value: unknown, longest = 200) => (typeof value === 'string' ? value.slice(0, longest) : '')
const list = <T>(value: T[]): T[] => (Array.isArray(value) ? value.filter(Boolean) : [])

const wordsOf = (words: TranslatableText): TranslatableText => ({
  text: text(words.text, 1000),
  values: Object.fromEntries(Object.entries(words.values ?? {}).map(([name, value]) => [name, text(`${value}`)])),
})

const errorOf = ({ message, words }: EngineError): EngineError => ({
  message: text(message, 1000),
  ...(words && { words: wordsOf(words) }),
})

/** The arguments that say what a tool works on. Others may contain the text of a file. */
const TARGETS = ['command', 'pattern', 'query', 'url']

/**
 * Reduces an event to what colleagues may see: what the agent says and asks, and the names and targets of its tools, but neither
 * the contents of files nor where the project's folder is. Null if nothing is left. Events that are received pass through it too:
 * another device wrote them, and the live database drops empty lists.
 */
export const eventForColleagues = (event: EngineEvent, folder = ''): EngineEvent | null => {
  const { type, data, n } = event
  const turn = { sessionID: text(data.sessionID), turno: 'turno' in data ? Number(data.turno) || 0 : 0 }
  switch (type) {
    case 'session.next.text.ended':
    case 'session.next.reasoning.ended': {
      const part =
        type === 'session.next.text.ended' ? { textID: text(data.textID) } : { reasoningID: text(data.reasoningID) }
      const content = { assistantMessageID: text(data.assistantMessageID), text: text(data.text, MAX_TEXT_CHARS) }
      return { type, data: { ...turn, ...part, ...content } } as EngineEvent
    }
    case 'session.next.reasoning.started':
    case 'session.idle':
      return { type, data: turn }
    case 'session.next.tool.called': {
      const args = data.input ?? {}
      const path = codeRelativo(text(args.filePath, 1000) || text(args.path, 1000), folder)
      const targets = [['path', path], ...TARGETS.map(name => [name, args[name]])]
      const input = Object.fromEntries(targets.flatMap(([name, value]) => (text(value) ? [[name, text(value)]] : [])))
      const call = { callID: text(data.callID), tool: text(data.tool), title: text(data.title) }
      return { type, data: { ...turn, ...call, input, args: {} } }
    }
    case 'session.next.tool.success': {
      const code = Number(data.code)
      return { type, data: { ...turn, callID: text(data.callID), ...(code && { code }) } }
    }
    case 'session.next.tool.failed':
      return { type, data: { ...turn, callID: text(data.callID), error: { message: '' } } }
    case 'session.next.step.failed':
      return { type, data: { ...turn, error: { message: '' } } }
    case 'session.next.permission.asked':
      return {
        type,
        data: {
          ...turn,
          id: text(data.id),
          pattern: '',
          title: text(data.title),
          action: text(data.action),
          resources: list(data.resources).map(one => text(one)),
          source: data.source === 'mcp' ? 'mcp' : 'native',
          // Other versions of the program only send a title.
          ...(data.words && { words: wordsOf(data.words) }),
        },
      }
    case 'session.next.permission.withdrawn':
    case 'session.next.permission.covered':
      return { type, data: { ...turn, id: text(data.id) } }
    case 'question.v2.asked': {
      const questions = list(data.questions).map(entry => ({
        header: text(entry.header),
        question: text(entry.question, 4000),
        options: list(entry.options).map(({ label, description }) => ({
          label: text(label),
          description: text(description, 1000),
        })),
        multiple: entry.multiple === true,
        custom: entry.custom === true,
      }))
      return { type, data: { ...turn, id: text(data.id), questions } }
    }
    case 'session.error': {
      // Identifies an error that is received twice.
      const id = 'id' in data ? text(data.id) : n === undefined ? '' : `${turn.sessionID}/${n}`
      return { type, data: { ...turn, ...(id && { id }), error: errorOf(data.error ?? {}) } }
    }
    default:
      return null
  }
}

/** Names that other versions of the program use for an event, or take over from `opencode` as they are. */
const EVENT_ALIASES: [RegExp, EngineEvent['type']][] = [
  [/permission\..*asked$/, 'session.next.permission.asked'],
  [/^question\.asked$/, 'question.v2.asked'],
  [/^session\.next\.shell\.started$/, 'session.next.tool.called'],
  [/^session\.next\.shell\.ended$/, 'session.next.tool.success'],
  [/\.error$/, 'session.error'],
]

/** Data from another device as an object, whatever it is. */
export const recordOf = (value: unknown) => (isRecord(value) ? value : {})

/** Reads an event from a room, whichever version of the program sent it. Null if it is of no use. */
export const eventFrom = (received: unknown): EngineEvent | null => {
  const { type, event, data, properties } = recordOf(received)
  const name = text(type ?? event)
  const fields = recordOf(data ?? properties)
  const { command, error } = fields
  const { message, type: kind } = recordOf(error)
  const sessionID = fields.sessionID ?? fields.sessionId
  const complete = {
    ...fields,
    sessionID,
    // In other versions these ids are only unique within a session.
    assistantMessageID: `${sessionID}/${fields.assistantMessageID}`,
    id: fields.id ?? fields.requestID,
    callID: fields.toolCallID ?? fields.callID ?? fields.shellID ?? fields.toolID,
    tool: fields.tool ?? fields.name ?? (command ? 'shell' : 'ferramenta'),
    input: fields.input ?? fields.args ?? { command },
    error: { ...recordOf(error), message: message ?? kind ?? fields.message },
  }
  const standardType = EVENT_ALIASES.find(([pattern]) => pattern.test(name))?.[1] ?? name
  return eventForColleagues({ type: standardType, data: complete } as unknown as EngineEvent)
}
