import './button.css'
import type { EngineId } from '../../common/coding'
import { frame } from '../kernel/frame'
import { icon } from '../kernel/icon'
import { html, nothing } from '../kernel/markup'
import { state } from '../kernel/state'

/**
 * The coding screen, on the desktop only. This file is all that others load of it: the button.
 *
 * `state.codeProjetos` holds a record for each open folder (`project.ts`), shown or not, with all that is known of it. Engine
 * events change the record that they are about (`listen.ts`, `events.ts`), a small machine takes its turns (`turn.ts`), and
 * the screen (`screen.ts`) draws the one that shows.
 *
 * Features of the screen are imported by `inside.ts`, and add themselves to these tables:
 *
 * - `codePlaces` (`places.ts`): pieces of the top bar, the side bar, the bar above the conversation, what stands between
 *   the conversation and the prompt box, the box's chips, and the line below it
 * - `projectViews` (`places.ts`): what the middle column can show in the place of the conversation
 * - `fixedTabs` (`viewer.ts`): tabs that each project has; `openTab(project, tab)` adds others
 * - `sessionStarts`, `turnEnds`, `toolEnds`, `projectEnds` (`moments.ts`): functions that follow what happens to a project
 */
const openCodeModule = async (motor?: EngineId) => (await import('./inside')).openCodeModule(motor)

frame.corner.add({
  name: 'code',
  order: 5,
  view: () =>
    window.velmoraCode && state.view === 'grid'
      ? html`<button class="btn" id="codeSplitBtn" @click=${() => openCodeModule()}>${icon('code')}<span>Código</span></button>`
      : nothing,
})
