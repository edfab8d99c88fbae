import './entry.css'
import { brand } from '../kernel/frame'
import { icon, wordButton } from '../kernel/icon'
import { t } from '../kernel/language'
import { html, nothing } from '../kernel/markup'
import { codeAbrirPasta, codeEscolherPasta } from './open'
import type { CodeProjectState, CodeStatus } from './project'
import { codeLerRecentes, codeNomeCurto } from './recent-folders'

/** The first screen, on which the person chooses a folder. */
export const codeTelaEntradaHtml = ({ text, tone }: CodeStatus) => {
  const recents = codeLerRecentes().slice(0, 6)
  return html`<div class="code-entry">
    ${brand('large')}
    <p>O agente lê e edita os arquivos da pasta que você escolher.</p>
    ${wordButton(t('Escolher pasta do projeto'), codeEscolherPasta, 'go', 'folder-open')}
    <p class="status ${tone ?? ''}" id="codeStatus">${text()}</p>
    ${
      recents.length
        ? html`<div class="recents">
            <h3 class="fine">Continuar de onde parou</h3>
            ${recents.map(
              folder => html`<button title=${folder} @click=${() => codeAbrirPasta(folder)}>
                ${icon('folder-open')}<strong class="cut">${codeNomeCurto(folder)}</strong><small class="cut">${folder}</small>
              </button>`,
            )}
          </div>`
        : nothing
    }
  </div>`
}

/** What a project shows while its conversation is empty. */
export const codeTelaProntaHtml = ({ pasta, suggestToHost }: CodeProjectState) => html`<div class="code-entry ready">
  ${icon(suggestToHost ? 'eye' : 'terminal')}
  ${
    suggestToHost
      ? html`<p>O que o agente do anfitrião fizer a partir de agora aparece aqui.</p>`
      : html`<p><span>Tudo pronto em</span> <strong>${codeNomeCurto(pasta)}</strong>.<br /><span>Diga o que precisa — ele lê, edita e roda o que for necessário nesta pasta.</span></p>`
  }
</div>`
