import './prompt-result.css'
import { beginning } from '../../../common/text'
import { icon, iconButton } from '../../kernel/icon'
import { t } from '../../kernel/language'
import { html, nothing } from '../../kernel/markup'
import type { Thread } from '../../threads/thread'
import { discardResult, resultsIn } from './results'

/** Says in the prompt box that a tool's result goes with the next message. */
export const promptResult = (thread: Thread) => {
  const { next } = resultsIn(thread)
  return next
    ? html`<div class="row prompt-result">
        ${icon('plug')}
        <span class="grow">
          Resultado de ferramenta MCP anexado à próxima mensagem <small class="faint">${beginning(next.tool, 40)}${next.isCut ? html` · <span>só os primeiros 20.000 caracteres</span>` : nothing}</small>
        </span>
        ${iconButton('x', t('Descartar'), () => discardResult(thread))}
      </div>`
    : nothing
}
