import './folders.css'
import { fbAuthAvailable } from '../account/firebase'
import { openDialog, showAlert } from '../kernel/dialog'
import { icon } from '../kernel/icon'
import { t } from '../kernel/language'
import { html, nothing, redraw } from '../kernel/markup'
import { formButtons } from '../kernel/work'
import { createFolder } from '../threads/actions'
import { FOLDER_ICONS } from '../threads/folder'

/** Asks for the name and the icon of a new folder. */
export const openFolderModal = () => {
  let chosen = FOLDER_ICONS[0]
  const saveFolder = (event: Event) => {
    const name = (event.target as HTMLFormElement).querySelector('input')!.value.trim()
    if (!name) return void showAlert(t('Digite um nome para o projeto.'))
    createFolder(name, chosen)
    closeFolderModal()
  }
  const closeFolderModal = openDialog({
    title: t('Novo projeto'),
    look: 'asks',
    body: () => html`<form id="folderModal" @submit=${saveFolder}>
      <input class="field" autofocus autocomplete="off" placeholder="Ex: Projetos de trabalho" aria-label="Nome do projeto" />
      <div class="folder-icons" role="group" aria-label="Ícone">
        ${FOLDER_ICONS.map(
          name => html`<button
            type="button"
            class="icon ${name === chosen ? 'on' : ''}"
            aria-label=${name}
            aria-pressed=${name === chosen}
            @click=${() => {
              chosen = name
              redraw()
            }}
          >${icon(name)}</button>`,
        )}
      </div>
      ${
        fbAuthAvailable()
          ? html`<p class="faint">O nome vai para a sua conta, e o Concierge o lê, mesmo que o projeto só tenha threads em Modo Cofre.</p>`
          : nothing
      }
    </form>`,
    footer: () => formButtons(() => closeFolderModal(), 'folderModal'),
  })
}
