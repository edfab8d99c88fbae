import { type IconName, icon } from '../kernel/icon'
import { html } from '../kernel/markup'
import { activeThread, formatDate, type LogEntry, logText } from '../threads/thread'
import { side, toggleSide } from './side-state'

const ICONS: Record<string, IconName> = { file: 'paperclip', preview: 'eye', archive: 'archive', import: 'brain' }
const FEW = 3

const entries = (logs: LogEntry[]) => {
  if (!logs.length) return html`<p class="faint">Nenhuma atividade.</p>`
  const newest = logs.slice(side.sidebarActivitiesExpanded ? 0 : -FEW).reverse()
  return html`
    ${newest.map(
      entry => html`<div class="minor activity">
        ${icon(ICONS[entry.type] ?? 'message-square')}
        <div class="grow">${logText(entry)}<small>${formatDate(entry.time)}</small></div>
      </div>`,
    )}
    ${
      logs.length > FEW
        ? html`<button class="nav sub stays" @click=${() => toggleSide('sidebarActivitiesExpanded')}>
            ${
              side.sidebarActivitiesExpanded
                ? html`${icon('chevron-up')}Ver menos`
                : html`${icon('chevron-down')}<span>Ver todas</span> (${logs.length})`
            }
          </button>`
        : ''
    }`
}

/** What happened in the open thread, the newest first. */
export const activitiesSection = () => {
  const thread = activeThread()
  if (!thread) return ''
  return html`
    <button class="row soft fine cap" aria-expanded=${!side.sidebarActivitiesCollapsed} @click=${() => toggleSide('sidebarActivitiesCollapsed')}>
      Atividades${icon(side.sidebarActivitiesCollapsed ? 'chevron-right' : 'chevron-down')}
    </button>
    ${side.sidebarActivitiesCollapsed ? '' : html`<div id="sidebarActivities">${entries(thread.logs)}</div>`}`
}
