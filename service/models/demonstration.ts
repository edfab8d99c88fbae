import type { IncomingMessage } from 'node:http'
import { Readable } from 'node:stream'
import { setTimeout as wait } from 'node:timers/promises'
import type { ModelMessage } from '../../common/chat'
import type { Completion, CompletionMessage, Tool } from '../../common/completions'
import { LANGUAGES, type Language } from '../../common/reply-language'
import type { CompletionRequest } from '../../common/request-fixes'
import { parseJsonPieces } from '../json'
import { PLANS, planFor, wantsPlan } from './demonstration-plan'
import { demonstrateTools, TOOL_REPLIES } from './demonstration-tools'
import { WORDS, type Words } from './demonstration-words'
import { asCompletion, countPictures, textOf, withoutPageData } from './message'
import type { OutsideFetch } from './outside-fetch'
import { isKnowledge, quoteFrom } from './passages-for-model'

/** The language to answer in, by the last message that names one; Portuguese if none does. */
const languageFor = (messages: ModelMessage[]): Language => {
  for (const text of messages.map(textOf).reverse()) {
    // The language to answer in is named before any other one that the instruction speaks of.
    const mentions = LANGUAGES.map(language => ({ language, at: text.search(WORDS[language].asked) }))
      .filter(({ at }) => at >= 0)
      .sort((a, b) => a.at - b.at)
    if (mentions.length) return mentions[0].language
  }
  return 'pt'
}

/** Splits a text into words. Chinese has no spaces: each of its characters counts as one. */
const wordsIn = (text: string): string[] =>
  text.match(/\p{Script=Han}|(?:(?!\p{Script=Han})[\p{L}\p{M}\p{N}])+/gu) ?? []

/** The first sentence of a prompt, short enough for a heading, and without the /command in front of it. */
const subjectOf = (text: string) => {
  const [line = ''] = text
    .replace(/[#*_`[\]|<>]/g, '')
    .trim()
    .replace(/^\/\w+\s+/, '')
    .split(/[\n.!?。！？]/)
  return line.length > 60 ? `${line.slice(0, 60).replace(/\s+\S*$/, '')}…` : line
}

/** What the person wrote, without the attached files in front of it. */
const withoutFiles = (text: string) =>
  text.startsWith('[Arquivo anexado')
    ? text.replace(/^[\s\S]*\nReferências de ID neste prompt:\n(fid#.*\n?)+/, '')
    : text

const SETUP = `MODEL_API_OPENAI='{"baseUrl":"https://api.openai.com/v1","apiKey":"sk-…"}' npm start`

/** Characters of a prompt that are read: longer ones would block other requests. */
const MAX_PROMPT_CHARS = 1_000_000

const closingOf = ({ summary }: Words) => `[[RESUMO]]${summary}[[/RESUMO]]`

/** Writes the demonstration's reply. The prompt decides its heading, its example and its numbers. */
export const demonstrate = (messages: ModelMessage[]): { reasoning: string; answer: string } => {
  const system = messages.filter(message => message.role === 'system')
  const instructions = system.filter(message => !isKnowledge(textOf(message)))
  const language = languageFor(instructions)
  const words = WORDS[language]
  const prompts = messages.filter(message => message.role === 'user')
  const last = prompts.at(-1)
  const prompt = last ? withoutPageData(textOf(last)).trim().slice(0, MAX_PROMPT_CHARS) : ''
  const count = wordsIn(prompt).length
  const subject = subjectOf(withoutFiles(prompt)) || words.untitled
  const pictures = last ? countPictures(last) : 0
  const knowledge = system.map(textOf).find(isKnowledge)
  const quote = knowledge ? quoteFrom(knowledge, prompt) : ''
  const fill = (text: string) => text.replaceAll('{subject}', subject).replaceAll('{words}', String(count))
  const reasoning = words.thoughts.map((thought, at) => `${at + 1}. ${fill(thought)}`).join('\n')
  if (wantsPlan(instructions)) return { reasoning, answer: planFor(PLANS[language], subject, prompt, instructions) }
  const setup = words.steps.map((step, at) => `${at + 1}. ${step}`).join('\n')
  const closing = closingOf(words)

  if (count <= 3 && !pictures && !quote) {
    return {
      reasoning,
      answer: [words.greeting, words.intro, setup, `\`\`\`bash\n${SETUP}\n\`\`\``, closing].join('\n\n'),
    }
  }
  const example = `const text = ${JSON.stringify(subject)}\nconst words = text.split(/\\s+/)\nconsole.log(words.length, words)`
  // Counts an emoji, a pair of surrogates, once. A list of all characters would take long to make.
  const characters = prompt.length - (prompt.match(/[\ud800-\udbff]/g) ?? []).length
  const numbers = [count, characters, prompts.length, pictures]
  return {
    reasoning,
    answer: [
      `## ${subject}`,
      ...(quote ? [quote] : []),
      words.intro,
      ...(pictures ? [words.picture] : []),
      ...(/c[oó]d|code|programa|función|função|function|script|код|代码/i.test(prompt)
        ? [words.code, `\`\`\`js\n${example}\n\`\`\``]
        : []),
      `### ${words.how}`,
      setup,
      `\`\`\`bash\n${SETUP}\n\`\`\``,
      `### ${words.seen}`,
      [
        `| ${words.table.join(' | ')} |`,
        '| --- | ---: |',
        ...words.rows.map((row, at) => `| ${row} | ${numbers[at]} |`),
      ].join('\n'),
      `[[OPCOES]]\n${words.options.map(option => `- ${option}`).join('\n')}\n[[/OPCOES]]`,
      closing,
    ].join('\n\n'),
  }
}

/**
 * Answers a request without a stream. Most are for a title with tags, ideas how to continue, or a summary, and quote the
 * conversation line by line. Those for a title or ideas also show the JSON that they expect.
 */
export const demonstrateSideJob = (messages: ModelMessage[]): string => {
  if (wantsPlan(messages)) return demonstrate(messages).answer
  const prompt = textOf(messages.findLast(message => message.role === 'user') ?? messages[0])
  const words = WORDS[languageFor(messages.filter(message => message.role === 'system'))]
  const subjects = [...prompt.matchAll(/^Usuário: (.+)$/gm)].map(([, text]) => subjectOf(text)).filter(Boolean)
  const jsonExample = prompt.match(/^\[?\{"titulo": .+$/m)?.[0] ?? ''
  if (jsonExample.includes('"prompt"')) {
    return JSON.stringify(words.options.map(option => ({ titulo: option, descricao: words.summary, prompt: option })))
  }
  if (jsonExample) {
    // A person who asks for another title may have given it.
    const request = prompt.match(/^A pessoa pediu: ".{0,500}"$/m)?.[0] ?? ''
    const wantedTitle = request.match(/.*\b(?:para|como)\s+(.+)"$/)?.[1].replace(/^["“'«]|["”'».]+$/g, '')
    const titulo = wantedTitle || (subjects[0] ?? words.untitled)
    const tags = wordsIn(titulo.toLowerCase()).filter(word => word.length > 4)
    return JSON.stringify({ titulo, descricao: subjects.slice(0, 2).join('; '), tags: [...new Set(tags)].slice(0, 3) })
  }
  if (!subjects.length) return demonstrate(messages).answer
  // A summary continues the previous one, and drops the oldest lines.
  const begin = prompt.search(/^RESUMO ANTERIOR:\n/m)
  const end = prompt.indexOf('\n\nTURNOS NOVOS', begin)
  const previousLines = begin < 0 || end < 0 ? [] : prompt.slice(begin, end).split('\n').slice(1)
  return [...previousLines, ...subjects.map(one => `- ${one}`)].slice(-60).join('\n')
}

/** A model's next turn in a conversation where it may call tools. */
export const demonstrateTurn = (messages: CompletionMessage[], tools: Tool[]): Completion => {
  const textMessages = messages.map(message => ({ role: message.role, content: textOf(message) }))
  const instructions = textMessages.filter(({ role }) => role === 'system') as ModelMessage[]
  const language = languageFor(instructions)
  // An agent that doesn't ask for a summary would show the [[RESUMO]] marks as text.
  const closing = instructions.some(one => textOf(one).includes('[[RESUMO]]')) ? closingOf(WORDS[language]) : ''
  return demonstrateTools(TOOL_REPLIES[language], closing, textMessages, tools)
}

/** Milliseconds for each word: about the pace of a quick model. */
const WORD_MS = 12

const pieces = (text: unknown) => `${text ?? ''}`.match(/\s*\S{1,12}\s*/g) ?? []

/** Streams a reply in the format of model APIs: thoughts and text word by word, then tool calls and usage. */
async function* streamReply({ choices, usage }: Completion) {
  const [{ message, finish_reason }] = choices!
  const { reasoning_content, content, tool_calls } = message as CompletionMessage & { tool_calls?: object[] }
  const deltas = [
    ...pieces(reasoning_content).map(reasoning_content => ({ reasoning_content })),
    ...pieces(content).map(content => ({ content })),
  ]
  const began = performance.now()
  for (const [at, delta] of deltas.entries()) {
    // Timers are coarse: each wait aims at the whole reply's schedule, so that lateness does not add up.
    const early = began + at * WORD_MS - performance.now()
    if (early > 0) await wait(early)
    yield `data: ${JSON.stringify({ choices: [{ delta }] })}\n\n`
  }
  const calls = tool_calls?.map((call, index) => ({ index, ...call }))
  yield `data: ${JSON.stringify({ choices: [{ delta: { tool_calls: calls }, finish_reason }], usage })}\n\n`
  yield 'data: [DONE]\n\n'
}

/** Stands in for an outside API: takes the same requests, and sends what `answer` returns in the same format. */
export const simulatedApi =
  (answer: (asked: CompletionRequest) => Completion): OutsideFetch =>
  async (_, { body }) => {
    const request = (await parseJsonPieces(body as Buffer[])) as CompletionRequest
    const completion = answer(request)
    const chunks = request.stream ? streamReply(completion) : [Buffer.from(JSON.stringify(completion))]
    return Object.assign(Readable.from(chunks), { statusCode: 200, headers: {} }) as unknown as IncomingMessage
  }

/** The demonstration model. Given tools, it calls them; without a stream, it writes titles, summaries and the like. */
export const demonstration = simulatedApi(({ messages, tools, stream, reasoning_effort }) => {
  if (tools || messages.some(({ role }) => role === 'tool')) return demonstrateTurn(messages, (tools as Tool[]) ?? [])
  const conversation = messages as ModelMessage[]
  if (!stream) return asCompletion(demonstrateSideJob(conversation))
  const { reasoning, answer } = demonstrate(conversation)
  const completion = asCompletion(answer)
  if (reasoning_effort) completion.choices![0].message!.reasoning_content = reasoning
  return completion
})
