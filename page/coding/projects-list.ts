import { ref } from 'lit-html/directives/ref.js'
import { sure } from '../kernel/dialog'
import { icon, iconButton } from '../kernel/icon'
import { t } from '../kernel/language'
import { html, nothing, redraw } from '../kernel/markup'
import { state } from '../kernel/state'
import { putAway } from './end'
import { holdingsOf } from './holdings'
import { worksPrivately } from './motor'
import { codeAbrirPasta, findProject } from './open'
import { activeProject, isBusy } from './project'
import { codeEsquecerRecente, codeLerRecentes, projectName } from './recents'
import { forgetProject } from './record'
import { ownRoom } from './together/share'
import { workMark } from './together/watch'

const mark = (folder: string) => {
  const project = state.codeProjetos.get(folder)
  if (!project) return nothing
  const watched = t('Quem está na sala vê este projeto')
  // An eye marks the projects that colleagues in this window's room can watch.
  return html`${ownRoom() && !worksPrivately(folder) ? html`<span class="row" role="img" title=${watched} aria-label=${watched}>${icon('eye')}</span>` : nothing}${workMark(project)}`
}

/** Deletes a project from this device. If anything would be lost, the person is asked first. */
const takeOff = async (folder: string) => {
  const project = await findProject(folder)
  if (!project) return
  const itens = holdingsOf(project)
  if (isBusy(project)) itens.unshift(t('o trabalho que o agente ainda não terminou'))
  const question = t(
    'Tirar "{projeto}" da lista?\n\nIsto exclui deste aparelho: {itens}. Os arquivos da pasta ficam como estão.',
    { projeto: projectName(folder), itens: itens.join(', ') },
  )
  if (itens.length && !(await sure(question, t('Excluir'), true))) return
  const open = state.codeProjetos.get(folder)
  if (open) putAway(open)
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
    ${iconButton('x', t('Tirar da lista'), () => takeOff(folder))}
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
