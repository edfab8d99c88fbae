import './progress.css'
import { ref } from 'lit-html/directives/ref.js'
import { type IconName, icon, spinner } from '../kernel/icon'
import { t } from '../kernel/language'
import { html, nothing } from '../kernel/markup'

/** The state of long work, shown as one line. */
interface Progress {
  icon: IconName
  /** Already translated. */
  text: string
  /** When it began, in ms. */
  began: number
  /** Seconds that it may still take. */
  eta?: number
  isLong?: boolean
}

/** Three moving dots, shown until the first words arrive. */
export const typingDots = () => html`<div class="typing-dots" role="img" aria-label="gerando...">
  <i class="typing-dot"></i><i class="typing-dot"></i><i class="typing-dot"></i>
</div>`

/** A counter of seconds that updates itself, without redrawing anything else. */
const seconds = (began: number) => {
  let timer = 0
  const start = (element?: Element) => {
    clearInterval(timer)
    if (!element) return
    const write = () => {
      element.textContent = `${Math.max(0, Math.round((Date.now() - began) / 1000))}s`
    }
    write()
    timer = window.setInterval(write, 1000)
  }
  return html`<span class="sys-timer" ${ref(start)}></span>`
}

/** `action` is shown at the end of the line, such as a button that stops the work. */
export const progressLine = ({ icon: name, text, began, eta, isLong }: Progress, action: unknown = nothing) =>
  html`<div class="row sys-status">
    ${name === 'loader-circle' ? spinner() : icon(name)} ${seconds(began)}
    <span class="grow sys-says">
      <span class="sys-txt">${text}</span>
      ${
        isLong
          ? html`<span class="sys-long">· ${t('aguenta aí, o arquivo é longo — estou analisando todos os dados dele')}</span>`
          : nothing
      }
    </span>
    ${eta ? html`<span class="sys-eta">${`~${eta}s`}</span>` : nothing} ${action}
  </div>`
