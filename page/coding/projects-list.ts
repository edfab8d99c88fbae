import { icon } from '../kernel/icon'
import { html, nothing } from '../kernel/markup'
import { state } from '../kernel/state'
import { codeAbrirPasta } from './open'
import { codePlaces } from './places'
import { activeProject, isBusy, waitsForPerson } from './project'
import { codeEsquecerRecente, codeLerRecentes, projectName } from './recents'
import { forgetProject } from './record'

const mark = (folder: string) => {
  const project = state.codeProjetos.get(folder)
  if (!project) return nothing
  if (waitsForPerson(project)) return html`<span class="waits">aguarda</span>`
  return isBusy(project) ? icon('loader-circle', 'ic-spin') : nothing
}

/** One that is open, and got as far as a conversation: whoever wants it off the list ends it first. */
const hasBegun = (folder: string) => {
  const project = state.codeProjetos.get(folder)
  return !!project && !!(project.sessionId || project.mensagens.length || project.status.tone === 'carregando')
}

const takeOff = (folder: string) => {
  const project = state.codeProjetos.get(folder)
  state.codeProjetos.delete(folder)
  if (project) void forgetProject(project)
  if (state.codePasta === folder) state.codePasta = ''
  codeEsquecerRecente(folder)
}

const row = (folder: string) => html`<div class="project ${folder === activeProject()?.pasta ? 'on' : ''}">
  <button class="nav" title=${folder} aria-current=${folder === activeProject()?.pasta} @click=${() => codeAbrirPasta(folder)}>
    ${icon('folder')}<span class="cut">${projectName(folder)}</span>${mark(folder)}
  </button>
  ${
    hasBegun(folder)
      ? nothing
      : html`<button
          class="icon"
          title="Tirar da lista"
          aria-label="Tirar da lista"
          @click=${() => takeOff(folder)}
        >${icon('x')}</button>`
  }
</div>`

codePlaces.side.add({
  name: 'projects',
  order: 10,
  view() {
    // Whatever is open stands here, also what never got as far as the list.
    const folders = [...new Set([...state.codeProjetos.keys(), ...codeLerRecentes()])]
    return html`<div class="cap">Projetos</div>
      <div id="codeRecentes">
        ${folders.length ? folders.map(row) : html`<p class="faint">Nenhum projeto ainda.</p>`}
      </div>`
  },
})
