import { icon } from '../../kernel/icon'
import { html, nothing, redraw } from '../../kernel/markup'
import { newMenu } from '../../kernel/menu'

interface Choice {
  rotulo: string
  icone?: string
  /** It is the one in force. */
  ativo?: boolean
  acao?: () => unknown
  /** It leads on to others instead, which take its place. */
  itens?: () => Choice[]
}

/** A chip below the prompt whose choices open above it. */
export const newChooser = (id: string, picture: string, choices: () => Choice[]) => {
  const menu = newMenu(`#${id}`)
  let shown = choices
  const choose = ({ acao, itens }: Choice) => {
    if (itens) {
      shown = itens
      return redraw()
    }
    menu.toggle(false)
    void acao?.()
  }
  const open = () => {
    shown = choices
    menu.toggle()
  }
  return (title: string, label: unknown) => html`<div class="chooser" id=${id}>
    <button class="row soft minor pick" title=${title} aria-expanded=${menu.open} @click=${open}>${icon(picture)}<span class="cut">${label}</span></button>
    ${
      menu.open
        ? html`<div class="menu">
            ${shown().map(
              choice => html`<button aria-pressed=${choice.itens ? nothing : !!choice.ativo} @click=${() => choose(choice)}>
                ${choice.icone ? icon(choice.icone) : nothing}<span class="grow">${choice.rotulo}</span>
                ${choice.itens ? icon('chevron-right') : choice.ativo ? icon('check') : nothing}
              </button>`,
            )}
          </div>`
        : nothing
    }
  </div>`
}
