import { diffRuns } from '../../common/diff'
import { revealAll } from '../../common/text'
import type { Dialog } from './dialog'
import { markup } from './markup'

/** A question before something is done to this computer. Its texts are Portuguese, each with a row in a `words.json`. */
export interface Question {
  title: string
  /** The question, with `{places}` that `values` fills. */
  text: string
  values?: Record<string, string>
  /** The exact command, address or path that will be used. */
  command?: string
  /** The change to a file, as a diff. */
  change?: string
  /** More details, each with its label. */
  facts?: [name: string, value: string][]
  yes: string
  no: string
}

/** Fills the `{places}` of a text, in bold. */
const withBoldValues = (text: string, values: Record<string, string> = {}) =>
  text.split(/\{(\w+)\}/).map((part, at) => (at % 2 ? markup`<b>${values[part] ?? ''}</b>` : markup`${part}`))

/** Resolves to true only if the person pressed the button for yes. The signal closes the dialog, which counts as a no. */
export const askInDialog = async ({ t, show, close }: Dialog, question: Question, signal?: AbortSignal) => {
  const { title, text, values, command, change, facts = [], yes, no } = question
  const answer = show(markup`<h1>${t(title, values)}</h1><p>${withBoldValues(t(text), values)}</p>
    <div class="asked">${command === undefined ? '' : markup`<pre>${revealAll(command)}</pre>`}
    ${change ? markup`<pre class="change">${diffRuns(change).map(({ kind, text }) => markup`<span class="${kind}">${text}</span>`)}</pre>` : ''}
    <dl>${facts.map(([name, value]) => markup`<dt>${t(name)}</dt><dd>${revealAll(value)}</dd>`)}</dl></div>
    <footer><button class="btn" value="no" autofocus>${t(no)}</button>
    <button class="btn go" value="yes">${t(yes)}</button></footer>`)
  signal?.addEventListener('abort', close)
  if (signal?.aborted) close()
  const isYes = (await answer) === 'yes'
  signal?.removeEventListener('abort', close)
  close()
  return isYes
}
