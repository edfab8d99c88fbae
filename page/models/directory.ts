import './directory.css'
import { icon } from '../kernel/icon'
import { t } from '../kernel/language'
import { html } from '../kernel/markup'
import { API_DIRECTORY } from './presets'

/** Vendors that offer API keys. Initials stand in for their logos: loading those would tell the vendors who is looking. */
export const apiDirectory = (look: string) => html`<details class=${look}>
  <summary class="folds">${icon('chevron-right')}Ainda sem chave? Veja onde contratar APIs alternativas</summary>
  <p class="muted">
    Por que não depender só das big techs? Concentrar tudo em um ou dois fornecedores é aceitar preço, regras e disponibilidade sem aviso. APIs independentes — da China ao Brasil — falam o mesmo padrão OpenAI e mantêm você no controle.
  </p>
  <ul class="vendors">
    ${API_DIRECTORY.map(
      vendor => html`<li>
        <i style="--vendor: ${vendor.colour}" aria-hidden="true">${vendor.name[0]}</i>
        <div>
          <a href=${vendor.page} target="_blank" rel="noopener noreferrer">${vendor.name}</a>
          <p class="minor">${t(vendor.text)}</p>
        </div>
      </li>`,
    )}
  </ul>
</details>`
