import { spinner, wordButton } from './icon'
import { t } from './language'
import { html, redraw } from './markup'

/** The progress or result of a task, as people read it. */
interface WorkResult {
  text: string
  look?: 'says-good' | 'says-warn' | 'says-bad'
}

/** Runs the tasks of a form, one at a time, and keeps the result of the last one. */
export const newTaskRunner = () => {
  const work = {
    busy: false,
    status: undefined as WorkResult | undefined,
    /** `progress` shows while the task runs. A task that has reported its end elsewhere returns nothing. */
    async run(task: () => Promise<WorkResult | undefined>, progress = '') {
      if (work.busy) return
      Object.assign(work, { busy: true, status: { text: progress } })
      redraw()
      const result = await task().catch((error): WorkResult => ({ text: (error as Error).message, look: 'says-bad' }))
      Object.assign(work, { busy: false, status: result })
      redraw()
    },
    /** Removes the last result, when the person goes on to something else. */
    forget() {
      if (!work.busy) work.status = undefined
      redraw()
    },
  }
  return work
}
export type TaskRunner = ReturnType<typeof newTaskRunner>

export const spinnerIf = (busy: boolean) => (busy ? spinner() : '')

/** The progress and result of a task, for the place beside its button; `idleText` shows when there is neither. */
export const workStatus = (
  { busy, status }: TaskRunner,
  idleText = '',
) => html`<span role="status" class=${status?.look ?? 'muted'}>
  ${spinnerIf(busy)} ${status?.text || (busy ? '' : idleText)}
</span>`

/** The failure of a task, for a form that closes on success. */
export const workFailure = ({ status }: TaskRunner, look = '') =>
  status?.text ? html`<p class="says-bad ${look}" role="alert">${status.text}</p>` : ''

/** The cancel and submit buttons below a dialog's form, whose id is `form`. */
export const formButtons = (leave: () => unknown, form: string, words = t('Salvar'), busy = false) => html`
  ${wordButton(t('Cancelar'), () => leave())}
  <button class="btn go" form=${form} ?disabled=${busy}>${spinnerIf(busy)}${words}</button>`
