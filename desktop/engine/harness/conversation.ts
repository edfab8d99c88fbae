import { argumentsOf, type ToolCall } from '../../../common/calls'
import type { Turn } from '../../../common/completions'
import { beginning } from '../../../common/text'
import { merged } from '../../../common/turns'
import { plain } from '../writing'
import type { Entry, HarnessSession } from './session'
import type { HarnessSettings } from './settings'

/** The most characters of one request to a model. */
const BUDGET = 120_000
/** A conversation is shortened by so many characters at once, so that its beginning stays in the model's cache for a while. */
const STEP = 20_000
/** How many characters are left of a long text from an earlier step. */
const REST = 400

const ACCESS: Record<HarnessSettings['acesso'], string> = {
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

const systemFor = (dir: string, { preset, acesso }: HarnessSettings) =>
  [promptFor(dir), preset?.system, ACCESS[acesso]].filter(Boolean).join('\n\n')

/** Fields with a model's thoughts, which some vendors want back. In earlier steps they may be empty, but not missing. */
const THOUGHTS = ['reasoning_content', 'reasoning']

const sizeOf = (entries: Entry[]) => {
  let size = 0
  for (const entry of entries) {
    size += entry.content.length
    if (entry.role !== 'assistant') continue
    for (const call of entry.tool_calls ?? []) size += call.function.arguments.length
    for (const field of THOUGHTS) size += `${entry.back?.[field] ?? ''}`.length
  }
  return size
}

const shortText = (text: string, length = REST) =>
  text.length > length + 20 ? `${beginning(text, length)}\n[… encurtado]` : text

/** Shortens an earlier step: it keeps the names of the called tools, and the beginnings of their arguments and results. */
const faded = (entry: Entry): Entry => {
  if (entry.role === 'tool') return { ...entry, content: shortText(entry.content) }
  if (entry.role === 'user') return entry
  if (!entry.back && !entry.tool_calls) return entry
  const back = { ...entry.back }
  for (const field of THOUGHTS) if (field in back) back[field] = ''
  const fade = (_: string, value: unknown) => (typeof value === 'string' ? shortText(value) : value)
  const tool_calls = entry.tool_calls?.map(call => {
    const written = JSON.stringify(JSON.parse(call.function.arguments), fade)
    return { ...call, function: { ...call.function, arguments: written } }
  })
  return { ...entry, back, ...(tool_calls && { tool_calls }) }
}

/** Splits a conversation into parts that are kept or dropped as a whole: earlier turns, and the steps of the latest one. */
const partsOf = (history: Entry[]) => {
  const request = history.findLastIndex(({ role }) => role === 'user')
  const parts: Entry[][] = []
  for (const [at, entry] of history.entries()) {
    if (!parts.length || entry.role === 'user' || (at > request && entry.role === 'assistant')) parts.push([entry])
    else parts.at(-1)!.push(entry)
  }
  return { parts, request: parts.findLastIndex(([{ role }]) => role === 'user') }
}

/**
 * Shortens a conversation to `budget` characters. The latest prompt and the agent's latest step always stay. Earlier steps are
 * shortened before any is dropped.
 */
export const shortened = (history: Entry[], budget: number) => {
  if (sizeOf(history) <= budget) return history
  const { parts, request } = partsOf(history)
  const latest = parts.length - 1
  const sizes = parts.map(sizeOf)
  const rests = parts.map(part => part.map(faded))
  const whole = Math.ceil(sizeOf(history) / STEP) * STEP
  /** Shortens the parts before the character `place`. If `place` exceeds `whole`, the excess is dropped at the beginning. */
  const without = (place: number) => {
    let end = 0
    return parts.flatMap((part, at) => {
      const begin = end
      end += sizes[at]
      if (at === request || at === latest || begin >= place) return part
      return whole + end <= place ? [] : rests[at]
    })
  }
  const results = parts[latest].filter(({ role }) => role === 'tool')
  let kept = history
  for (let place = STEP; sizeOf(kept) > budget && place <= 2 * whole; place += STEP) {
    // Hardly anything is left of the earlier steps now, and an agent that forgets them all repeats them.
    if (place > whole && sizeOf(kept) - sizeOf(results) < budget / 4) break
    kept = without(place)
  }
  const over = sizeOf(kept) - budget
  if (over <= 0) return kept
  // The latest step alone can be too long. Its results then share the room.
  const share = Math.max(REST, Math.floor((sizeOf(results) - over) / Math.max(results.length, 1)))
  return kept.map(entry => (results.includes(entry) ? { ...entry, content: shortText(entry.content, share) } : entry))
}

/** The budget after a model has refused a conversation as too long: half of that. Null if it can't be shortened further. */
export const halved = (history: Entry[], budget = BUDGET) => {
  const size = sizeOf(shortened(history, budget))
  return sizeOf(shortened(history, size / 2)) < size ? size / 2 : null
}

/** Creates the id of a call from the place of its result among the messages. Some vendors only accept ids of this length. */
const idAt = (place: number) => `${place}`.padStart(9, '0')

/** Another model's call, without the fields that only its vendor knows. */
const unsigned = ({ type, function: { name, arguments: given } }: ToolCall, id: string) => ({
  id,
  type,
  function: { name, arguments: given },
})

const GO_ON =
  'Sua resposta foi cortada no tamanho máximo. Continue exatamente de onde ela parou, sem repetir nem comentar nada.'

/** The results of tools in an entry, or the arguments of calls. */
const toldBy = (entry: Entry): unknown[] => {
  if (entry.role === 'tool') return [entry.content]
  const calls = entry.role === 'assistant' ? (entry.tool_calls ?? []) : []
  return calls.flatMap(call => Object.values(argumentsOf(call.function.arguments) ?? {}))
}

/** Files that the agent knew as a whole, but whose text `history` lacks, even as an older text with all later edits. */
const cutIn = (history: Entry[], { known, edits }: HarnessSession) => {
  const told = history.flatMap(toldBy).filter(text => typeof text === 'string')
  const texts = new Set(told.map(plain))
  for (const [before, piece, after] of edits) if (texts.has(before) && texts.has(piece)) texts.add(after)
  return new Set([...known].flatMap(([place, { text, isPart }]) => (isPart || texts.has(text) ? [] : place)))
}

/** Creates the messages of a request to a model. `session.cut` then has the files whose text they don't have as a whole. */
export const messagesFor = (session: HarnessSession, settings: HarnessSettings, budget = BUDGET) => {
  const system = systemFor(session.dir, settings)
  const history = shortened(session.history, budget - system.length)
  session.cut = cutIn(history, session)
  const messages: Turn[] = [{ role: 'system', content: system }]
  let isOwn = true
  for (const entry of history) {
    const place = messages.length
    if (entry.role === 'assistant') {
      const { role, content, tool_calls, back, from } = entry
      isOwn = from === session.modelo
      const told = isOwn ? tool_calls : tool_calls?.map((call, at) => unsigned(call, idAt(place + 1 + at)))
      messages.push({ role, content, ...(isOwn && back), ...(told && { tool_calls: told }) })
    } else if (entry.role === 'tool' && !isOwn) messages.push({ ...entry, tool_call_id: idAt(place) })
    else messages.push(entry)
  }
  const last = history.at(-1)
  if (last?.role === 'assistant' && last.goesOn) messages.push({ role: 'user', content: GO_ON })
  // After a turn that was stopped early there are two prompts in a row, which some models refuse.
  return merged(messages)
}
