import { piecesOf } from '../../common/change'
import { inSight } from '../../common/text'
import type { Box } from './box'
import { markup } from './markup'

/** What the program itself asks before something is done to this computer: Portuguese texts, each with a row in a `words.json`. */
export interface Question {
  title: string
  /** What is asked, with `{places}` for the names in it. */
  text: string
  values?: Record<string, string>
  /** The very command or address, as it will be used. */
  command?: string
  /** What becomes of a file: lines with the signs of a diff. */
  change?: string
  /** What else is to be known, each with its name. */
  facts?: [name: string, value: string][]
  yes: string
  no: string
}

/** A text whose names stand out. */
const named = (text: string, values: Record<string, string> = {}) =>
  text.split(/\{(\w+)\}/).map((part, at) => (at % 2 ? markup`<b>${values[part] ?? ''}</b>` : markup`${part}`))

/** Answers whether the person said yes. Leaving in any other way is a no, and so is the signal, with which the window goes. */
export const askIn = async ({ t, show, close }: Box, question: Question, signal?: AbortSignal) => {
  const { title, text, values, command, change, facts = [], yes, no } = question
  const answer = show(markup`<h1>${t(title, values)}</h1><p>${named(t(text), values)}</p>
    <div class="asked">${command === undefined ? '' : markup`<pre>${inSight(command)}</pre>`}
    ${change ? markup`<pre class="change">${piecesOf(change).map(({ kind, text }) => markup`<span class="${kind}">${text}</span>`)}</pre>` : ''}
    <dl>${facts.map(([name, value]) => markup`<dt>${t(name)}</dt><dd>${inSight(value)}</dd>`)}</dl></div>
    <footer><button class="btn" value="no" autofocus>${t(no)}</button>
    <button class="btn go" value="yes">${t(yes)}</button></footer>`)
  signal?.addEventListener('abort', close)
  if (signal?.aborted) close()
  const isYes = (await answer) === 'yes'
  signal?.removeEventListener('abort', close)
  close()
  return isYes
}
