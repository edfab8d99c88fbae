import { argumentsOf, type ToolCall } from '../../../common/calls'
import type { Turn } from '../../../common/completions'
import { beginning } from '../../../common/text'
import { merged } from '../../../common/turns'
import { plain } from '../writing'
import type { Entry, HarnessSession } from './session'
import type { HarnessSettings } from './settings'

/** Characters of one request to a model. */
const BUDGET = 120_000
/** Room is made in steps of so many, so that the beginning stays the same for a while: models know it by heart. */
const STEP = 20_000
/** Characters that stay of a long text from an earlier step. */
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

/** What a vendor wants back of its model's thoughts as a text. That it is there counts, and of an earlier step no more. */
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

/** What is left of an earlier step: which tools it called, and how their results began. */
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

/** Parts of a conversation that stay or go together: whole turns, and the steps of the latest one. */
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
 * As much of a conversation as one request has room for. What the person wants now and the agent's latest step always stay,
 * and before anything goes, earlier steps are shortened.
 */
export const shortened = (history: Entry[], budget: number) => {
  if (sizeOf(history) <= budget) return history
  const { parts, request } = partsOf(history)
  const latest = parts.length - 1
  const sizes = parts.map(sizeOf)
  const rests = parts.map(part => part.map(faded))
  const whole = Math.ceil(sizeOf(history) / STEP) * STEP
  /** The conversation with the parts before this place shortened. Beyond `whole`, the place says which of them are left out. */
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
    // Little is left of earlier steps by now, and an agent that knows nothing of them does them again.
    if (place > whole && sizeOf(kept) - sizeOf(results) < budget / 4) break
    kept = without(place)
  }
  const over = sizeOf(kept) - budget
  if (over <= 0) return kept
  // One step alone can bring more than there is room for.
  const share = Math.max(REST, Math.floor((sizeOf(results) - over) / Math.max(results.length, 1)))
  return kept.map(entry => (results.includes(entry) ? { ...entry, content: shortText(entry.content, share) } : entry))
}

/** The budget for half of what a model had no room for; null where nothing is left to be shortened. */
export const halved = (history: Entry[], budget = BUDGET) => {
  const size = sizeOf(shortened(history, budget))
  return sizeOf(shortened(history, size / 2)) < size ? size / 2 : null
}

/** The id of a call whose result stands there among the messages. Some vendors take nine letters and digits alone. */
const idAt = (place: number) => `${place}`.padStart(9, '0')

/** What a model reads of somebody else's calls: nobody knows their other fields. */
const unsigned = ({ type, function: { name, arguments: given } }: ToolCall, id: string) => ({
  id,
  type,
  function: { name, arguments: given },
})

const GO_ON =
  'Sua resposta foi cortada no tamanho máximo. Continue exatamente de onde ela parou, sem repetir nem comentar nada.'

/** What a model reads of its tools: what they gave, and what it gave them. */
const toldBy = (entry: Entry): unknown[] => {
  if (entry.role === 'tool') return [entry.content]
  const calls = entry.role === 'assistant' ? (entry.tool_calls ?? []) : []
  return calls.flatMap(call => Object.values(argumentsOf(call.function.arguments) ?? {}))
}

/** The files that an agent had as a whole and whose text isn't all there: neither as it is, nor as an older one with its edits. */
const cutIn = (history: Entry[], { known, edits }: HarnessSession) => {
  const told = history.flatMap(toldBy).filter(text => typeof text === 'string')
  const texts = new Set(told.map(plain))
  for (const [before, piece, after] of edits) if (texts.has(before) && texts.has(piece)) texts.add(after)
  return new Set([...known].flatMap(([place, { text, isPart }]) => (isPart || texts.has(text) ? [] : place)))
}

/** The messages of a request to a model. Which files they cut, the session notes. */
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
  // A turn may have been stopped before the model had said anything, and some take no two requests in a row.
  return merged(messages)
}
