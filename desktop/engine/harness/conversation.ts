import { mergeSameRoles } from '../../../common/alternate-roles'
import { argumentsOf, type ToolCall } from '../../../common/calls'
import type { CompletionMessage } from '../../../common/completions'
import { beginning, cutMiddle } from '../../../common/text'
import { normalizeText } from '../file-changes'
import type { HarnessSession, HistoryEntry } from './session'
import type { HarnessSettings } from './settings'

/** The most characters of all messages in one request to a model. */
const MAX_REQUEST_CHARS = 120_000
/** A conversation is shortened by so many characters at once, so that its beginning stays in the model's cache for a while. */
const SHORTEN_BY_CHARS = 20_000
/** How many characters are left of a long text from an earlier step. */
const SHORT_TEXT_CHARS = 400

const ACCESS_PROMPTS: Record<HarnessSettings['acesso'], string> = {
  readonly: 'Modo de acesso READ ONLY: não escreva, edite ou execute comandos — apenas leia, analise e responda.',
  full: 'Modo de acesso FULL ACCESS: escritas e comandos já estão pré-aprovados; aja com cuidado redobrado.',
  workspace: '',
}

const SHELL = process.platform === 'win32' ? 'Windows, cmd.exe' : `${process.platform}, /bin/sh`

const promptFor = (dir: string) =>
  `Você é o agente de código do Velmora e trabalha na máquina da pessoa (${SHELL}), dentro do próprio aplicativo.
A pasta do projeto é ${dir}. Trabalhe só dentro dela.
Leia com read_file, veja pastas com list_dir e procure textos com search_files.
Mude arquivos com edit_file, crie-os com write_file e rode comandos com run_command.
Tudo o que escreve ou executa passa pela aprovação da pessoa.
Se ela recusar uma chamada, continue a tarefa sem ela e não insista.
Entenda antes de mudar: leia e procure primeiro, depois faça mudanças pequenas e corretas.
Rode comandos só quando acrescentam algo: testes, build, git.
Nunca invente o conteúdo de um arquivo nem o resultado de um comando: use só o que as ferramentas devolveram.
Ao terminar, responda em texto, na língua da pessoa, com um resumo do que mudou.`

const systemPromptFor = (dir: string, { preset, acesso }: HarnessSettings) =>
  [promptFor(dir), preset?.system, ACCESS_PROMPTS[acesso]].filter(Boolean).join('\n\n')

/** Fields with a model's thoughts, which some vendors want back. In earlier steps they may be empty, but not missing. */
const THOUGHT_FIELDS = ['reasoning_content', 'reasoning']

const sizeOf = (entries: HistoryEntry[]) => {
  let size = 0
  for (const entry of entries) {
    size += entry.content.length
    if (entry.role !== 'assistant') continue
    for (const call of entry.tool_calls ?? []) size += call.function.arguments.length
    for (const field of THOUGHT_FIELDS) size += `${entry.back?.[field] ?? ''}`.length
  }
  return size
}

const SHORTENED_MARK = '[… encurtado]'

const shortenText = (text: string, length = SHORT_TEXT_CHARS) =>
  text.length > length + 20 ? `${beginning(text, length)}\n${SHORTENED_MARK}` : text

/** Shortens an earlier step: it keeps the names of the called tools, and the beginnings of their arguments and results. */
const shortenEntry = (entry: HistoryEntry): HistoryEntry => {
  if (entry.role === 'tool') return { ...entry, content: shortenText(entry.content) }
  if (entry.role === 'user') return entry
  if (!entry.back && !entry.tool_calls) return entry
  const back = { ...entry.back }
  for (const field of THOUGHT_FIELDS) if (field in back) back[field] = ''
  const shortenValue = (_: string, value: unknown) => (typeof value === 'string' ? shortenText(value) : value)
  const tool_calls = entry.tool_calls?.map(call => {
    const shortArgs = JSON.stringify(JSON.parse(call.function.arguments), shortenValue)
    return { ...call, function: { ...call.function, arguments: shortArgs } }
  })
  return { ...entry, back, ...(tool_calls && { tool_calls }) }
}

/** Splits a conversation into parts that are kept or dropped as a whole: earlier turns, and the steps of the latest one. */
const partsOf = (history: HistoryEntry[]) => {
  const request = history.findLastIndex(({ role }) => role === 'user')
  const parts: HistoryEntry[][] = []
  for (const [at, entry] of history.entries()) {
    if (!parts.length || entry.role === 'user' || (at > request && entry.role === 'assistant')) parts.push([entry])
    else parts.at(-1)!.push(entry)
  }
  return { parts, request: parts.findLastIndex(([{ role }]) => role === 'user') }
}

/**
 * Removes the middle of very long prompts, such as a pasted log, so that there is room for the turns and steps after them. What the
 * person asks often stands at the end. A prompt that the agent hasn't read yet stays whole.
 */
const shortenPrompts = (history: HistoryEntry[], budget: number) => {
  const request = history.findLastIndex(({ role }) => role === 'user')
  return history.map((entry, at) => {
    if (entry.role !== 'user' || at === history.length - 1) return entry
    const length = Math.max(SHORT_TEXT_CHARS, budget / (at === request ? 2 : 4))
    return { ...entry, content: cutMiddle(entry.content, length, SHORTENED_MARK) }
  })
}

/**
 * Shortens a conversation to `budget` characters. The latest prompt and the agent's latest step always stay. Earlier steps are
 * shortened before any is dropped, and before prompts, since the agent can read files again.
 */
export const shortenHistory = (whole: HistoryEntry[], budget: number) => {
  if (sizeOf(whole) <= budget) return whole
  const history = sizeOf(whole.map(shortenEntry)) <= budget ? whole : shortenPrompts(whole, budget)
  const { parts, request } = partsOf(history)
  const latest = parts.length - 1
  const sizes = parts.map(sizeOf)
  const shortenedParts = parts.map(part => part.map(shortenEntry))
  const totalSize = Math.ceil(sizeOf(history) / SHORTEN_BY_CHARS) * SHORTEN_BY_CHARS
  /** Shortens the parts before this character. If `position` exceeds `totalSize`, the excess is dropped at the beginning. */
  const shortenBefore = (position: number) => {
    let end = 0
    return parts.flatMap((part, at) => {
      const begin = end
      end += sizes[at]
      if (at === request || at === latest || begin >= position) return part
      return totalSize + end <= position ? [] : shortenedParts[at]
    })
  }
  const results = parts[latest].filter(({ role }) => role === 'tool')
  let kept = history
  for (
    let position = SHORTEN_BY_CHARS;
    sizeOf(kept) > budget && position <= 2 * totalSize;
    position += SHORTEN_BY_CHARS
  ) {
    // Hardly anything is left of the earlier steps now, and an agent that forgets them all repeats them.
    if (position > totalSize && sizeOf(kept) - sizeOf(results) < budget / 4) break
    kept = shortenBefore(position)
  }
  const excess = sizeOf(kept) - budget
  if (excess <= 0) return kept
  // The latest step alone can be too long. Its results then share the room.
  const share = Math.max(SHORT_TEXT_CHARS, Math.floor((sizeOf(results) - excess) / Math.max(results.length, 1)))
  return kept.map(entry => (results.includes(entry) ? { ...entry, content: shortenText(entry.content, share) } : entry))
}

/** The budget after a model has refused a conversation as too long: half of that. Null if it can't be shortened further. */
export const smallerBudget = (history: HistoryEntry[], budget = MAX_REQUEST_CHARS) => {
  const size = sizeOf(shortenHistory(history, budget))
  return sizeOf(shortenHistory(history, size / 2)) < size ? size / 2 : null
}

/** Creates the id of a call from the place of its result among the messages. Some vendors only accept nine letters and digits. */
const callIdAt = (position: number) => `${position}`.padStart(9, '0')

/** Another model's call, without the fields that only its vendor knows. */
const withoutVendorFields = ({ type, function: { name, arguments: args } }: ToolCall, id: string) => ({
  id,
  type,
  function: { name, arguments: args },
})

const CONTINUE_PROMPT =
  'Sua resposta foi cortada no tamanho máximo. Continue exatamente de onde ela parou, sem repetir nem comentar nada.'

/** The results of tools in an entry, or the arguments of calls. */
const toolDataIn = (entry: HistoryEntry): unknown[] => {
  if (entry.role === 'tool') return [entry.content]
  const calls = entry.role === 'assistant' ? (entry.tool_calls ?? []) : []
  return calls.flatMap(call => Object.values(argumentsOf(call.function.arguments) ?? {}))
}

/** Files that the agent knew as a whole, but whose text `history` lacks, even as an older text with all later edits. */
const filesMissingIn = (history: HistoryEntry[], { knownFiles, edits }: HarnessSession) => {
  const toolTexts = history.flatMap(toolDataIn).filter(text => typeof text === 'string')
  const texts = new Set(toolTexts.map(normalizeText))
  for (const [before, piece, after] of edits) if (texts.has(before) && texts.has(piece)) texts.add(after)
  return new Set([...knownFiles].flatMap(([path, { text, isPart }]) => (isPart || texts.has(text) ? [] : path)))
}

/** Creates the messages of a request to a model, and notes in `session.forgottenFiles` which files they lack. */
export const messagesForModel = (session: HarnessSession, settings: HarnessSettings, budget = MAX_REQUEST_CHARS) => {
  const system = systemPromptFor(session.dir, settings)
  const history = shortenHistory(session.history, budget - system.length)
  session.forgottenFiles = filesMissingIn(history, session)
  const messages: CompletionMessage[] = [{ role: 'system', content: system }]
  let isOwn = true
  for (const entry of history) {
    const position = messages.length
    if (entry.role === 'assistant') {
      const { role, content, tool_calls, back, from } = entry
      isOwn = from === session.modelo
      const calls = isOwn
        ? tool_calls
        : tool_calls?.map((call, at) => withoutVendorFields(call, callIdAt(position + 1 + at)))
      messages.push({ role, content, ...(isOwn && back), ...(calls && { tool_calls: calls }) })
    } else if (entry.role === 'tool' && !isOwn) messages.push({ ...entry, tool_call_id: callIdAt(position) })
    else messages.push(entry)
  }
  const last = history.at(-1)
  if (last?.role === 'assistant' && last.unfinishedPartId) messages.push({ role: 'user', content: CONTINUE_PROMPT })
  // After a turn that was stopped early there are two prompts in a row, which some models refuse.
  return mergeSameRoles(messages)
}
