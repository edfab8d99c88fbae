import type { Completion, Tool } from '../../common/completions'
import { beginning } from '../../common/text'
import { withoutData } from './message'

/** What the demonstration model says when it may call tools. `{tools}` are their names, `{results}` what they gave. */
export interface ToolWords {
  unused: string
  used: string
}

export const TOOLS: Record<'pt' | 'en' | 'es' | 'ru' | 'zh', ToolWords> = {
  pt: {
    unused:
      'Sou o **modelo de demonstração**, que trabalha por regras. Escreva o nome de uma ferramenta no seu pedido e eu proponho a chamada. Estas estão online:\n\n{tools}',
    used: 'As ferramentas responderam. Sou o **modelo de demonstração** e não interpreto nada: mostro o que veio.\n\n{results}',
  },
  en: {
    unused:
      "I'm the **demonstration model**, which works by rules. Write the name of a tool in your request and I will propose the call. These are online:\n\n{tools}",
    used: "The tools have answered. I'm the **demonstration model** and interpret nothing: I show what came.\n\n{results}",
  },
  es: {
    unused:
      'Soy el **modelo de demostración**, que trabaja por reglas. Escribe el nombre de una herramienta en tu pedido y propondré la llamada. Estas están en línea:\n\n{tools}',
    used: 'Las herramientas respondieron. Soy el **modelo de demostración** y no interpreto nada: muestro lo que llegó.\n\n{results}',
  },
  ru: {
    unused:
      'Я **демонстрационная модель** и работаю по правилам. Напишите в запросе название инструмента, и я предложу вызов. Сейчас в сети:\n\n{tools}',
    used: 'Инструменты ответили. Я **демонстрационная модель** и ничего не толкую: показываю то, что пришло.\n\n{results}',
  },
  zh: {
    unused: '我是**演示模型**，按规则工作。在请求中写出某个工具的名称，我就会提议调用它。在线工具有：\n\n{tools}',
    used: '工具已返回结果。我是**演示模型**，不做任何解读，只展示收到的内容。\n\n{results}',
  },
}

/** A tool's own name, behind that of its server. */
const ownName = ({ function: { name } }: Tool) => name.slice(name.indexOf('__') + 2)

/** Others wait to be served: of more tools, arguments and results it reads the first ones. */
const MOST = 100

interface Property {
  type?: unknown
  enum?: unknown
}

/** The JSON of the request, or else what the tool can't do without, by rule from the request's words. */
const argumentsFor = ({ function: { parameters } }: Tool, asked: string): unknown => {
  try {
    return JSON.parse(asked.slice(asked.indexOf('{'), asked.lastIndexOf('}') + 1))
  } catch {
    // There is none.
  }
  const { properties, required } = (parameters ?? {}) as { properties?: Record<string, Property>; required?: unknown }
  const quoted = asked.match(/["“«]([^"”»]+)["”»]/)?.[1] ?? asked
  const fitting = ({ type, enum: values }: Property = {}) => {
    if (Array.isArray(values) && values.length) return values[0]
    if (type === 'number' || type === 'integer') return Number(asked.match(/\d+/)?.[0] ?? 1)
    if (type === 'boolean') return true
    if (type === 'array') return []
    return type === 'object' ? {} : beginning(quoted, 1000)
  }
  const needed = Array.isArray(required) ? required.slice(0, MOST).map(String) : []
  return Object.fromEntries(needed.map(name => [name, fitting(properties?.[name])]))
}

const SHOWN = 2000

/** Calls the tools that the request names, all at once, and then shows what they gave. */
export const demonstrateTools = (
  { unused, used }: ToolWords,
  closing: string,
  messages: { role: string; content: string }[],
  offered: Tool[],
): Completion => {
  const tools = offered.slice(0, MOST)
  const last = messages.findLastIndex(({ role }) => role === 'user')
  const asked = beginning(withoutData(messages[last]?.content ?? ''), 20_000)
  const results = messages
    .slice(last + 1)
    .filter(({ role }) => role === 'tool')
    .slice(0, MOST)
  const named = results.length ? [] : tools.filter(tool => ownName(tool) && asked.includes(ownName(tool)))
  const usage = { total_tokens: Math.ceil(messages.reduce((sum, { content }) => sum + content.length, 0) / 4) }
  if (named.length) {
    const tool_calls = named.map((tool, at) => ({
      id: `call_${last}_${at}`,
      type: 'function',
      function: { name: tool.function.name, arguments: JSON.stringify(argumentsFor(tool, asked)) },
    }))
    return {
      choices: [{ message: { role: 'assistant', content: '', tool_calls }, finish_reason: 'tool_calls' }],
      usage,
    }
  }
  const quoted = (text: string) => `\`\`\`text\n${beginning(text, SHOWN).replaceAll('```', "'''")}\n\`\`\``
  const content = results.length
    ? used.replace('{results}', () => results.map(({ content }) => quoted(content)).join('\n\n'))
    : unused.replace('{tools}', () => tools.map(tool => `- \`${ownName(tool)}\``).join('\n'))
  return {
    choices: [{ message: { role: 'assistant', content: `${content}\n\n${closing}` }, finish_reason: 'stop' }],
    usage,
  }
}
