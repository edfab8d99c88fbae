import { spinner, wordButton } from './icon'
import { t } from './language'
import { html, redraw } from './markup'

/** What came of something, in words for the person. */
interface Said {
  text: string
  look?: 'says-good' | 'says-warn' | 'says-bad'
}

/** Something that a form does, once at a time, and what came of it last. */
export const newWork = () => {
  const work = {
    busy: false,
    said: undefined as Said | undefined,
    /** `begun` shows meanwhile. Who heard already how it ended is told nothing more. */
    async run(task: () => Promise<Said | undefined>, begun = '') {
      if (work.busy) return
      Object.assign(work, { busy: true, said: { text: begun } })
      redraw()
      const said = await task().catch((error): Said => ({ text: (error as Error).message, look: 'says-bad' }))
      Object.assign(work, { busy: false, said })
      redraw()
    },
    /** The person goes on: what came of the last one is old news. */
    forget() {
      if (!work.busy) work.said = undefined
      redraw()
    },
  }
  return work
}
export type Work = ReturnType<typeof newWork>

export const spins = (busy: boolean) => (busy ? spinner() : '')

/** How it goes, beside the button that began it; `rest` is said while there is nothing to tell. */
export const workLine = ({ busy, said }: Work, rest = '') => html`<span role="status" class=${said?.look ?? 'muted'}>
  ${spins(busy)} ${said?.text || (busy ? '' : rest)}
</span>`

/** What went wrong, within a form that closes when it went well. */
export const workFailure = ({ said }: Work, look = '') =>
  said?.text ? html`<p class="says-bad ${look}" role="alert">${said.text}</p>` : ''

/** Under a dialog that holds a form: the way out, and what sends the form. */
export const formButtons = (leave: () => unknown, form: string, words = t('Salvar'), busy = false) => html`
  ${wordButton(t('Cancelar'), () => leave())}
  <button class="btn go" form=${form} ?disabled=${busy}>${spins(busy)}${words}</button>`
