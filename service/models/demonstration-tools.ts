import type { Completion, Tool } from '../../common/completions'
import { jsonIn } from '../../common/json'
import { beginning } from '../../common/text'
import { readJson } from '../json'
import { withoutPageData } from './message'

/**
 * What the demonstration model says when it may call tools. `{tools}` are their names, `{script}` shows how several are
 * called, `{results}` is what they returned.
 */
export const TOOL_REPLIES = {
  pt: {
    unused:
      'Sou o **modelo de demonstração**, que trabalha por regras. Escreva o nome de uma ferramenta no seu pedido e eu proponho a chamada. Estas estão online:\n\n{tools}\n\nPara vários passos, escreva uma chamada por linha, com os argumentos em JSON:\n\n{script}',
    used: 'As ferramentas responderam. Sou o **modelo de demonstração** e não interpreto nada: mostro o que veio.\n\n{results}',
  },
  en: {
    unused:
      "I'm the **demonstration model**, which works by rules. Write the name of a tool in your request and I will propose the call. These are online:\n\n{tools}\n\nFor several steps, write one call a line, with its arguments as JSON:\n\n{script}",
    used: "The tools have answered. I'm the **demonstration model** and interpret nothing: I show what came.\n\n{results}",
  },
  es: {
    unused:
      'Soy el **modelo de demostración**, que sigue reglas fijas. Escribe el nombre de una herramienta en tu petición y propondré la llamada. Estas están en línea:\n\n{tools}\n\nPara varios pasos, escribe una llamada por línea, con sus argumentos en JSON:\n\n{script}',
    used: 'Las herramientas respondieron. Soy el **modelo de demostración** y no interpreto nada: muestro lo que llegó.\n\n{results}',
  },
  ru: {
    unused:
      'Я **демонстрационная модель** и работаю по правилам. Напишите в запросе название инструмента, и я предложу вызов. Сейчас в сети:\n\n{tools}\n\nДля нескольких шагов пишите по одному вызову в строке, с аргументами в JSON:\n\n{script}',
    used: 'Инструменты ответили. Я **демонстрационная модель** и ничего не объясняю: показываю то, что пришло.\n\n{results}',
  },
  zh: {
    unused:
      '我是**演示模型**，按规则工作。在请求中写出某个工具的名称，我就会提议调用它。在线工具有：\n\n{tools}\n\n需要多个步骤时，每行写一个调用，参数用 JSON：\n\n{script}',
    used: '工具已返回结果。我是**演示模型**，不做任何解读，只展示收到的内容。\n\n{results}',
  },
}

/** A tool's name without the server's name in front of it, as in `server__tool`. */
const ownName = ({ function: { name } }: Tool) => name.replace(/^.*?__/, '')

/** The most tools, arguments and results that are read: more would block other requests. */
const MAX_ITEMS = 100

interface Property {
  type?: unknown
  enum?: unknown
}

/** The arguments for a call: the JSON in the request, or else the required ones, made from the request's words. */
const argumentsFor = ({ function: { parameters } }: Tool, prompt: string): unknown => {
  const json = jsonIn(prompt)
  if (json) return json
  const { properties, required } = (parameters ?? {}) as { properties?: Record<string, Property>; required?: unknown }
  const quoted = prompt.match(/["“«]([^"“«”»]+)["”»]/)?.[1] ?? prompt
  const valueFor = ({ type, enum: values }: Property = {}) => {
    if (Array.isArray(values) && values.length) return values[0]
    if (type === 'number' || type === 'integer') return Number(prompt.match(/\d+/)?.[0] ?? 1)
    if (type === 'boolean') return true
    if (type === 'array') return []
    return type === 'object' ? {} : beginning(quoted, 1000)
  }
  const names = Array.isArray(required) ? required.slice(0, MAX_ITEMS).map(String) : []
  return Object.fromEntries(names.map(name => [name, valueFor(properties?.[name])]))
}

const exampleOf = (tool: Tool) => `${ownName(tool)} ${JSON.stringify(argumentsFor(tool, '…'))}`

const MAX_RESULT_CHARS = 2000

interface Call {
  name: string
  arguments: string
}

/** The calls that a request lists, one a line: the tool's name, then the arguments as JSON. */
const scriptIn = (prompt: string, tools: Tool[]): Call[] =>
  prompt.split('\n').flatMap(line => {
    const jsonStart = line.search(/\s\{/)
    const words = line.slice(0, Math.max(0, jsonStart)).split(/[^\w-]+/)
    const name = words.findLast(word => /\w/.test(word)) ?? ''
    const json = line.slice(jsonStart + 1, line.lastIndexOf('}') + 1)
    const tool = tools.find(tool => [ownName(tool), tool.function.name].includes(name))
    return tool && readJson(json) ? [{ name: tool.function.name, arguments: json }] : []
  })

/** Makes the calls that a request lists, one by one, or calls all tools that it names at once. Then shows the results. */
export const demonstrateTools = (
  { unused, used }: typeof TOOL_REPLIES.pt,
  closing: string,
  messages: { role: string; content: string }[],
  offered: Tool[],
): Completion => {
  const tools = offered.slice(0, MAX_ITEMS)
  const last = messages.findLastIndex(({ role }) => role === 'user')
  const prompt = beginning(withoutPageData(messages[last]?.content ?? ''), 20_000)
  const results = messages
    .slice(last + 1)
    .filter(({ role }) => role === 'tool')
    .slice(0, MAX_ITEMS)
  const callsByName = (): Call[] =>
    tools
      .filter(tool => ownName(tool) && prompt.includes(ownName(tool)))
      .map(tool => ({ name: tool.function.name, arguments: JSON.stringify(argumentsFor(tool, prompt)) }))
  const script = scriptIn(prompt, tools)
  const doneCount = results.length
  const calls = script.length ? script.slice(doneCount, doneCount + 1) : doneCount ? [] : callsByName()
  const inTokens = (length: number) => Math.ceil(length / 4)
  const prompt_tokens = inTokens(messages.reduce((sum, { content }) => sum + content.length, 0))
  const answer = (message: { content: string; tool_calls?: object[] }, finish_reason: string): Completion => {
    const completion_tokens = inTokens(JSON.stringify(message).length)
    return {
      choices: [{ message: { role: 'assistant', ...message }, finish_reason }],
      usage: { prompt_tokens, completion_tokens, total_tokens: prompt_tokens + completion_tokens },
    }
  }
  if (calls.length) {
    const tool_calls = calls.map((call, at) => ({
      id: `call_${last}_${doneCount + at}`,
      type: 'function',
      function: call,
    }))
    return answer({ content: '', tool_calls }, 'tool_calls')
  }
  const quoted = (text: string) => `\`\`\`text\n${beginning(text, MAX_RESULT_CHARS).replaceAll('```', "'''")}\n\`\`\``
  const content = results.length
    ? used.replace('{results}', () => results.map(({ content }) => quoted(content)).join('\n\n'))
    : unused
        .replace('{tools}', () => tools.map(tool => `- \`${ownName(tool)}\``).join('\n'))
        .replace('{script}', () => `\`\`\`text\n${tools.slice(0, 2).map(exampleOf).join('\n')}\n\`\`\``)
  return answer({ content: [content, closing].filter(Boolean).join('\n\n') }, 'stop')
}
