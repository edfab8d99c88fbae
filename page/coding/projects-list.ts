import { ref } from 'lit-html/directives/ref.js'
import { askConfirmation } from '../kernel/dialog'
import { icon, iconButton } from '../kernel/icon'
import { t } from '../kernel/language'
import { html, nothing, redraw } from '../kernel/markup'
import { state } from '../kernel/state'
import { closeProject } from './close-project'
import { isOnPrivateChannel } from './engine-choices'
import { codeAbrirPasta, findProject } from './open'
import { possibleLosses } from './possible-losses'
import { activeProject, isBusy } from './project'
import { codeEsquecerRecente, codeLerRecentes, projectName } from './recent-folders'
import { forgetProject } from './stored-projects'
import { sharingRoom } from './together/share'
import { workMark } from './together/watch'

const mark = (folder: string) => {
  const project = state.codeProjetos.get(folder)
  if (!project) return nothing
  const title = t('Quem está na sala vê este projeto')
  // An eye marks the projects that colleagues in this window's room can watch.
  return html`${sharingRoom() && !isOnPrivateChannel(folder) ? html`<span class="row" role="img" title=${title} aria-label=${title}>${icon('eye')}</span>` : nothing}${workMark(project)}`
}

/** Deletes a project from this device. If anything would be lost, the person is asked first. */
const deleteProject = async (folder: string) => {
  const project = await findProject(folder)
  if (!project) return
  const itens = possibleLosses(project)
  if (isBusy(project)) itens.unshift(t('o trabalho que o agente ainda não terminou'))
  const question = t(
    'Tirar "{projeto}" da lista?\n\nIsto exclui deste aparelho: {itens}. Os arquivos da pasta ficam como estão.',
    { projeto: projectName(folder), itens: itens.join(', ') },
  )
  if (itens.length && !(await askConfirmation(question, t('Excluir'), true))) return
  const open = state.codeProjetos.get(folder)
  if (open) closeProject(open)
  await forgetProject(folder)
  codeEsquecerRecente(folder)
}

/** Scrolls to the selected project in a long list. */
const reveal = (row?: Element) => row && redraw(() => row.scrollIntoView({ block: 'nearest' }))

const row = (folder: string) => {
  const isShown = folder === activeProject()?.pasta
  return html`<div class="project ${isShown ? 'on' : ''}" ${ref(isShown ? reveal : undefined)}>
    <button class="nav" title=${folder} aria-current=${isShown} @click=${() => codeAbrirPasta(folder)}>
      ${icon('folder')}<span class="cut">${projectName(folder)}</span>${mark(folder)}
    </button>
    ${iconButton('x', t('Tirar da lista'), () => deleteProject(folder))}
  </div>`
}

export const projectsList = () => {
  // An open project without a session isn't among the recent ones yet.
  const folders = [...new Set([...state.codeProjetos.keys(), ...codeLerRecentes()])]
  return html`<div class="row fine cap">Projetos</div>
    <div id="codeRecentes">
      ${folders.length ? folders.map(row) : html`<p class="faint">Nenhum projeto ainda.</p>`}
    </div>`
}
