import type { EngineError, Words } from '../../../common/coding'
import { undisguised } from '../../../common/text'
import { type CodeMessage, isOpen, type PermissionCard, type QuestionCard } from '../message'

const LONGEST = 20_000

const text = (value: unknown, longest = 200) => (typeof value === 'string' ? value.slice(0, longest) : '')
const list = <T>(value: T[]): T[] => (Array.isArray(value) ? value.filter(Boolean) : [])

const valuesOf = (values?: Words['values']) =>
  Object.fromEntries(Object.entries(values ?? {}).map(([name, value]) => [name, text(`${value}`)]))

const wordsOf = (words?: Words): Words => ({ text: text(words?.text, 1000), values: valuesOf(words?.values) })

const errorOf = ({ message, words }: EngineError): EngineError => ({
  message: text(message, 1000),
  ...(words && { words: wordsOf(words) }),
})

const permission = ({ pedido }: PermissionCard): PermissionCard => ({
  tipo: 'permissao',
  pedido: {
    sessionID: '',
    turno: 0,
    id: text(pedido?.id),
    pattern: '',
    title: text(pedido?.title),
    words: wordsOf(pedido?.words),
    action: text(pedido?.action),
    resources: list(pedido?.resources).map(one => text(one)),
    source: pedido?.source === 'mcp' ? 'mcp' : 'native',
  },
})

const question = ({ pedido }: QuestionCard): QuestionCard => {
  const questions = list(pedido?.questions).map(one => ({
    header: text(one.header),
    question: text(one.question, 4000),
    options: list(one.options).map(({ label, description }) => ({
      label: text(label),
      description: text(description, 1000),
    })),
    multiple: one.multiple === true,
    custom: one.custom === true,
  }))
  return {
    tipo: 'pergunta',
    pedido: { sessionID: '', turno: 0, id: text(pedido?.id), questions },
    escolhas: questions.map(() => []),
    escritas: questions.map(() => ''),
  }
}

/**
 * What colleagues get of a message: all that the agent has said and asks, and of its tools the line, never what is in a file.
 * Null for what they don't get: the host's own words, what still grows, and what was answered. Whoever receives it reads it by
 * this too: it comes from somebody else's device, through a database that keeps no empty list.
 */
export const forColleagues = (message: CodeMessage): CodeMessage | null => {
  switch (message?.tipo) {
    case 'fala':
    case 'pensamento': {
      const { tipo, textID, content, isStreaming } = message
      return isStreaming ? null : { tipo, textID: text(textID), content: text(content, LONGEST), isStreaming: false }
    }
    case 'ferramenta': {
      const { tipo, callId, estado, acao, alvo, arquivo, escreve, codigo } = message
      return {
        tipo,
        callId: text(callId),
        estado: estado === 'rodando' || estado === 'feito' ? estado : 'falhou',
        acao: text(acao),
        alvo: undisguised(text(alvo)),
        arquivo: text(arquivo) || null,
        escreve: escreve === true,
        codigo: Number(codigo) || undefined,
      }
    }
    case 'permissao':
      return isOpen(message) ? permission(message) : null
    case 'pergunta':
      return isOpen(message) ? question(message) : null
    case 'erro': {
      const { tipo, id, texto, valores, motivo } = message
      // What the agent hasn't failed in itself has none.
      if (!id) return null
      const why = motivo && { motivo: errorOf(motivo) }
      return { tipo, id: text(id), texto: text(texto, 1000), valores: valuesOf(valores), ...why }
    }
    default:
      return null
  }
}
