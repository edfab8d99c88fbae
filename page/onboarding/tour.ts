import './picks.css'
import './tour.css'
import { saveProfile } from '../account/profile'
import { toggleThreadKind } from '../chat/kind-chooser'
import { frame } from '../kernel/frame'
import { type IconName, icon, wordButton } from '../kernel/icon'
import { t } from '../kernel/language'
import { html, redraw } from '../kernel/markup'
import { showScreen } from '../kernel/screen'
import { services } from '../kernel/services'
import { ownState, state } from '../kernel/state'
import { setThreadKind } from '../threads/kind'
import { restoreThreadMode } from '../threads/modes'
import { continueThread, openNewThread } from '../threads/open'
import { activeThread, getThreadKind, type Thread, type ThreadKind } from '../threads/thread'
import { placeTip } from './tour-place'
import { TOUR, type TourStep } from './tour-steps'

interface Tour {
  steps: TourStep[]
  /** The step on screen. */
  at: number
  /** The thread that was open before. */
  from?: Thread
  /** Set for a replay, which changes nothing in the account: `kind` is only shown as picked, and `after` runs at its end. */
  replay?: { kind?: ThreadKind; after: () => void }
}

/** The guided tour, while it shows. */
const shown = ownState('tour', () => ({ tour: null as Tour | null }))

const firstThread = () => state.threads.find(thread => thread.onbSeed && !thread.archived)

/** Shows the chat with a thread: the one from the wizard, the open one, or else a new one. */
const showChat = () => {
  if (state.view === 'chat') return
  const thread = firstThread() ?? activeThread()
  if (thread) continueThread(thread.id)
  else openNewThread()
}

const showStep = (at: number) => {
  const { tour } = shown
  // At the second click of a double click, the tour may have ended already, here and below.
  if (!tour) return
  const { screen, mode } = tour.steps[at]
  if (screen === 'grid') showScreen('grid')
  if (screen === 'chat') showChat()
  restoreThreadMode()
  if (mode) state.currentMode = mode
  tour.at = at
  // If the focus is on another control of the tour by then, it stays there.
  redraw(() => document.querySelector('#onbTour :focus:enabled') ?? document.getElementById('onbTourNext')?.focus())
}

/** Starts the tour. With `after`, which runs at its end, it is a replay. */
export const startTour = (after?: () => void) => {
  if (shown.tour) return
  const steps = TOUR.filter(({ feature }) => !feature || services[feature])
  shown.tour = { steps, at: 0, from: activeThread(), replay: after && { after } }
  showStep(0)
}

/** Ends the tour, whether skipped or finished, and notes in the profile that it was shown. */
const end = () => {
  if (!shown.tour) return
  const user = state.currentUser!
  const { from, replay } = shown.tour
  shown.tour = null
  restoreThreadMode()
  if (!replay && !user.toured) {
    saveProfile(user, { toured: true, touredAt: Date.now() }).catch(error => console.warn('[Velmora] Tour:', error))
  }
  const thread = from ?? (replay ? undefined : firstThread())
  if (thread && thread !== activeThread() && state.threads.includes(thread)) continueThread(thread.id)
  else if (replay && !thread) showScreen('grid')
  replay?.after()
  redraw()
}

/** Sets the thread's kind. Changing it works as with its badge, which asks before a private thread leaves the device. */
const chooseKind = (kind: ThreadKind) => {
  if (!shown.tour) return
  const { replay } = shown.tour
  if (replay) {
    replay.kind = kind
    return redraw()
  }
  const thread = activeThread()
  if (thread && !thread.kind) setThreadKind(thread, kind)
  else if (thread?.kind !== kind) void toggleThreadKind()
}

const kindChoice = (kind: ThreadKind, picture: IconName, name: string) => html`<button
  class="row pick"
  aria-pressed=${(shown.tour!.replay?.kind ?? getThreadKind(activeThread())) === kind}
  @click=${() => chooseKind(kind)}
><span class="row">${icon(picture)}${t(name)}</span></button>`

const tour = () => {
  if (!shown.tour) return
  const { steps, at } = shown.tour
  const { text, example, choosesKind } = steps[at]
  // The element to highlight is drawn along with the tour, so this has to wait.
  queueMicrotask(() => placeTip(steps[at]))
  return html`<div class="tour" id="onbTour">
    <div class="tour-hole"></div>
    <section class="over tour-tip ${choosesKind ? 'wide-tip' : ''}" role="dialog" aria-labelledby="onbTourText">
      <p id="onbTourText" aria-live="polite">${t(text)}</p>
      ${example && html`<p class="tour-example">${icon('lightbulb')}${t(example)}</p>`}
      ${
        choosesKind
          ? html`<div class="wraps picks many">
              ${kindChoice('sync', 'cloud', 'Sincronizada')} ${kindChoice('cofre', 'lock', 'Modo Cofre')}
            </div>`
          : ''
      }
      <div class="row tour-foot">
        <span class="fine">${at + 1} / ${steps.length}</span>
        ${wordButton(t('Pular tour'), end, 'small quiet')}
        ${wordButton(t('Voltar'), () => showStep(at - 1), 'small quiet', '', { disabled: at === 0 })}
        <button class="btn small go" id="onbTourNext" @click=${() => (at + 1 < steps.length ? showStep(at + 1) : end())}>
          ${at + 1 < steps.length ? t('Próximo') : t('Concluir tour')}
        </button>
      </div>
    </section>
  </div>`
}
frame.cover.add({ name: 'tour', order: 20, view: tour })
addEventListener('resize', () => shown.tour && redraw())
