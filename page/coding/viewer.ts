import './viewer.css'
import { keyed } from 'lit-html/directives/keyed.js'
import { ref } from 'lit-html/directives/ref.js'
import { repeat } from 'lit-html/directives/repeat.js'
import { icon, iconButton } from '../kernel/icon'
import { t } from '../kernel/language'
import { html, nothing, redraw } from '../kernel/markup'
import { newResizer } from '../kernel/resizer'
import { activeProject, type CodeProjectState, type CodeViewerTab } from './project'

/** Tabs that each project has by itself, before those that were opened. Who makes them opens others, and so puts itself here. */
export const fixedTabs = { of: (_: CodeProjectState): CodeViewerTab[] => [] }

const tabsOf = (project: CodeProjectState) => [...fixedTabs.of(project), ...project.abas]

export const activeTab = (project = activeProject()) =>
  project && tabsOf(project).find(({ id }) => id === project.abaAtiva)

const revealTab = () =>
  document.querySelector('#codeViewer .tab.on')?.scrollIntoView({ block: 'nearest', inline: 'nearest' })

export const showTab = (project: CodeProjectState, id: string) => {
  project.abaAtiva = id
  redraw(revealTab)
}

/** Shows a tab, and keeps it among the project's. One with the same id is the same tab. */
export const openTab = (project: CodeProjectState, tab: CodeViewerTab) => {
  if (!tabsOf(project).some(({ id }) => id === tab.id)) project.abas.push(tab)
  showTab(project, tab.id)
}

/** Closes it, unless what is unsaved keeps it. */
export const closeTab = async (project: CodeProjectState, tab: CodeViewerTab) => {
  if (!(await tab.close?.())) return
  const at = project.abas.indexOf(tab)
  if (at < 0) return
  project.abas.splice(at, 1)
  // The one that comes to stand there, or the last one.
  if (project.abaAtiva === tab.id) {
    project.abaAtiva = (project.abas[at] ?? project.abas[at - 1] ?? tabsOf(project).at(-1))?.id ?? null
  }
  redraw()
}

export const hideViewer = (project: CodeProjectState) => {
  project.abaAtiva = null
  redraw()
}

/** Whether there was room for the viewer or the conversation alone when the screen last showed. */
let isTight = matchMedia('(max-width: 680px)').matches

/** Whether there is only room for one of the viewer and the conversation, as the style has it. */
const liesOver = () => {
  const room = document.querySelector('.coding > .main')
  if (room) isTight = room.clientWidth <= 680
  return isTight
}

/** Whether it hides the project's conversation. */
export const hidesConversation = (project: CodeProjectState) => !!activeTab(project) && liesOver()

/** Whether a tab may come up by itself, without being in the way of what the person reads or writes. */
export const mayComeUp = (project: CodeProjectState) => {
  const isClosed = !activeTab(project)
  if (isClosed && (project.abaAtiva === null || liesOver())) return false
  return !document.activeElement?.closest('#codeViewerCorpo')
}

const tabButton = (project: CodeProjectState, tab: CodeViewerTab) => html`<div
  class="minor tab ${tab.id === project.abaAtiva ? 'on' : ''}"
  role="presentation"
>
  <button
    class="row"
    role="tab"
    aria-selected=${tab.id === project.abaAtiva}
    title=${tab.title ?? tab.label}
    @click=${() => showTab(project, tab.id)}
    @auxclick=${(event: MouseEvent) => event.button === 1 && closeTab(project, tab)}
    @keydown=${(event: KeyboardEvent) => event.key === 'Delete' && closeTab(project, tab)}
  >${icon(tab.icon)}<span>${tab.label}</span>${tab.badge?.()}</button>
  ${
    tab.close
      ? // For the pointer alone: a row of tabs holds nothing else, and the keyboard has a key for it.
        html`<button class="icon" title="Fechar aba" tabindex="-1" aria-hidden="true" @click=${() => closeTab(project, tab)}>
          ${icon('x')}
        </button>`
      : nothing
  }
</div>`

/** A mouse has a wheel for one direction alone. */
const roll = ({ currentTarget, deltaX, deltaY }: WheelEvent) => {
  if (!deltaX) (currentTarget as Element).scrollLeft += deltaY
}

/** Whoever comes back to a project finds the chosen tab in sight. The row is there before its tabs are. */
const comesUp = (row?: Element) => row && queueMicrotask(revealTab)

const openedTabs = (project: CodeProjectState) =>
  html`<div class="opened" role="presentation" ${ref(comesUp)} @wheel=${roll}>${project.abas.map(tab => tabButton(project, tab))}</div>`

/** Opens it again. */
export const viewerButton = (project: CodeProjectState) => {
  if (activeTab(project)) return nothing
  const show = () => showTab(project, project.abas.at(-1)?.id ?? fixedTabs.of(project)[0].id)
  return iconButton('panel-right-open', t('Abrir o visualizador'), show)
}

const edge = newResizer({
  key: 'velmora-w-viewer',
  panel: '.viewer',
  property: '--viewer-width',
  own: 560,
  least: 320,
  most: 1600,
})

/** The right column; nothing while no tab is chosen. */
export const viewer = (project: CodeProjectState) => {
  const shown = activeTab(project)
  if (!shown) return nothing
  return html`${edge.view()}
  <aside class="viewer aberto" id="codeViewer" style=${edge.style()}>
    <div class="tabs" id="codeAbasBar">
      <div role="tablist">
        ${fixedTabs.of(project).map(tab => tabButton(project, tab))}
        ${keyed(project, openedTabs(project))}
      </div>
      ${iconButton('panel-right-close', t('Fechar o visualizador'), () => hideViewer(project))}
    </div>
    ${
      // Each tab has elements of its own, which hear when they go.
      repeat(
        [shown],
        ({ id }) => id,
        tab => html`<header class="minor row name">${tab.head()}</header>
          <div class="viewed" id="codeViewerCorpo" role="tabpanel">${tab.view()}</div>`,
      )
    }
  </aside>`
}
