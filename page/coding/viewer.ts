import './viewer.css'
import { keyed } from 'lit-html/directives/keyed.js'
import { ref } from 'lit-html/directives/ref.js'
import { repeat } from 'lit-html/directives/repeat.js'
import { icon, iconButton } from '../kernel/icon'
import { t } from '../kernel/language'
import { html, nothing, redraw } from '../kernel/markup'
import { newResizer } from '../kernel/resizer'
import { activeProject, type CodeProjectState, type CodeViewerTab } from './project'

/** The tabs that every project has, before the opened ones. `changes/tabs.ts` sets `of`: importing it here would be circular. */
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

/** Selects a tab, and adds it to the project's tabs unless there is one with its id. */
export const openTab = (project: CodeProjectState, tab: CodeViewerTab) => {
  if (!tabsOf(project).some(({ id }) => id === tab.id)) project.abas.push(tab)
  showTab(project, tab.id)
}

/** Closes a tab, unless the person wants to keep unsaved text in it. */
export const closeTab = async (project: CodeProjectState, tab: CodeViewerTab) => {
  if (!(await tab.close?.())) return
  const at = project.abas.indexOf(tab)
  if (at < 0) return
  project.abas.splice(at, 1)
  // Select the tab beside the closed one.
  if (project.abaAtiva === tab.id) {
    project.abaAtiva = (project.abas[at] ?? project.abas[at - 1] ?? tabsOf(project).at(-1))?.id ?? null
  }
  redraw()
}

export const hideViewer = (project: CodeProjectState) => {
  project.abaAtiva = null
  redraw()
}

/** What `isOverlay` last found, for when the screen isn't shown. */
let wasOverlay = matchMedia('(max-width: 680px)').matches

/** Whether the viewer covers the conversation because there isn't room for both. `viewer.css` has the same width. */
const isOverlay = () => {
  const pane = document.querySelector('.coding > .main')
  if (pane) wasOverlay = pane.clientWidth <= 680
  return wasOverlay
}

/** Whether the viewer hides the project's conversation. */
export const hidesConversation = (project: CodeProjectState) => !!activeTab(project) && isOverlay()

/** Whether a tab may be shown unasked, without disturbing what the person reads or writes. */
export const mayShowUnasked = (project: CodeProjectState) => {
  const isClosed = !activeTab(project)
  if (isClosed && (project.abaAtiva === null || isOverlay())) return false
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
      ? // Only for the mouse: a tab list may contain nothing but tabs, and the keyboard has the Delete key.
        html`<button class="icon" title="Fechar aba" tabindex="-1" aria-hidden="true" @click=${() => closeTab(project, tab)}>
          ${icon('x')}
        </button>`
      : nothing
  }
</div>`

/** Lets the wheel of a mouse scroll the tabs sideways. */
const scrollSideways = ({ currentTarget, deltaX, deltaY }: WheelEvent) => {
  if (!deltaX) (currentTarget as Element).scrollLeft += deltaY
}

/** Scrolls to the selected tab when a project is shown. It waits, since `ref` comes before the tabs are drawn. */
const showSelected = (row?: Element) => row && queueMicrotask(revealTab)

const openedTabs = (project: CodeProjectState) =>
  html`<div class="opened" role="presentation" ${ref(showSelected)} @wheel=${scrollSideways}>${project.abas.map(tab => tabButton(project, tab))}</div>`

/** The button that opens the closed viewer. */
export const viewerButton = (project: CodeProjectState) => {
  if (activeTab(project)) return nothing
  const show = () => showTab(project, project.abas.at(-1)?.id ?? fixedTabs.of(project)[0].id)
  return iconButton('panel-right-open', t('Abrir o visualizador'), show)
}

const resizer = newResizer({
  key: 'velmora-w-viewer',
  panel: '.viewer',
  property: '--viewer-width',
  defaultWidth: 560,
  least: 320,
  most: 1600,
})

/** The right column; `nothing` while no tab is selected. */
export const viewer = (project: CodeProjectState) => {
  const shown = activeTab(project)
  if (!shown) return nothing
  return html`${resizer.view()}
  <aside class="viewer aberto" id="codeViewer" style=${resizer.style()}>
    <div class="tabs" id="codeAbasBar">
      <div role="tablist">
        ${fixedTabs.of(project).map(tab => tabButton(project, tab))}
        ${keyed(project, openedTabs(project))}
      </div>
      ${iconButton('panel-right-close', t('Fechar o visualizador'), () => hideViewer(project))}
    </div>
    ${
      // Each tab gets new elements, so that the `ref` callbacks of the previous one run.
      repeat(
        [shown],
        ({ id }) => id,
        tab => html`<header class="minor row name">${tab.head()}</header>
          <div class="viewed" id="codeViewerCorpo" role="tabpanel">${tab.view()}</div>`,
      )
    }
  </aside>`
}
