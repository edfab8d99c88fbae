import type { EngineEvent, Words } from '../../../common/coding'

const LONGEST = 20_000

const text = (value: unknown, longest = 200) => (typeof value === 'string' ? value.slice(0, longest) : '')
const list = <T>(value: T[]): T[] => (Array.isArray(value) ? value.filter(Boolean) : [])

const wordsOf = (words?: Words): Words => ({
  text: text(words?.text, 1000),
  values: Object.fromEntries(Object.entries(words?.values ?? {}).map(([name, value]) => [name, text(`${value}`)])),
})

/**
 * What colleagues get of an event: all that the agent says and asks, and of its tools the name, the path and the command, never
 * what is in a file. Null for what they don't get at all. Whoever receives it reads it by this too: it comes from somebody
 * else's device, through a database that keeps no empty list.
 */
export const forColleagues = (event: EngineEvent): EngineEvent | null => {
  const { type, data } = event
  if (!data) return null
  const turn = { sessionID: text(data.sessionID), turno: 'turno' in data ? Number(data.turno) || 0 : 0 }
  switch (type) {
    case 'session.next.text.ended': {
      const part = { assistantMessageID: text(data.assistantMessageID), textID: text(data.textID) }
      return { type, data: { ...turn, ...part, text: text(data.text, LONGEST) } }
    }
    case 'session.next.reasoning.started':
    case 'session.idle':
      return { type, data: turn }
    case 'session.next.reasoning.ended': {
      const part = { assistantMessageID: text(data.assistantMessageID), reasoningID: text(data.reasoningID) }
      return { type, data: { ...turn, ...part, text: text(data.text, LONGEST) } }
    }
    case 'session.next.tool.called': {
      const { filePath, path, command } = data.input ?? {}
      const input = { path: text(filePath) || text(path), command: text(command) }
      return {
        type,
        data: { ...turn, callID: text(data.callID), tool: text(data.tool), title: text(data.title), input, args: {} },
      }
    }
    case 'session.next.tool.success': {
      const code = Number(data.code)
      return { type, data: { ...turn, callID: text(data.callID), ...(code && { code }) } }
    }
    case 'session.next.tool.failed':
      return { type, data: { ...turn, callID: text(data.callID), error: { message: '' } } }
    case 'session.next.permission.asked':
      return {
        type,
        data: {
          ...turn,
          id: text(data.id),
          pattern: '',
          title: text(data.title),
          words: wordsOf(data.words),
          action: text(data.action),
          resources: list(data.resources).map(one => text(one)),
          source: data.source === 'mcp' ? 'mcp' : 'native',
        },
      }
    case 'question.v2.asked': {
      const questions = list(data.questions).map(one => ({
        header: text(one.header),
        question: text(one.question, 4000),
        options: list(one.options).map(({ label, description }) => ({
          label: text(label),
          description: text(description, 1000),
        })),
        multiple: one.multiple === true,
        custom: one.custom === true,
      }))
      return { type, data: { ...turn, id: text(data.id), questions } }
    }
    case 'session.error': {
      const { message, words } = data.error ?? {}
      return {
        type,
        data: { ...turn, error: { message: text(message, 1000), ...(words && { words: wordsOf(words) }) } },
      }
    }
    default:
      return null
  }
}
