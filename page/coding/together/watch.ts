import type { Room } from '../../coop/room/room'
import { coopParticipant, coopSelf } from '../../coop/room/session'
import { icon, spinner } from '../../kernel/icon'
import { t } from '../../kernel/language'
import { html, nothing, redraw } from '../../kernel/markup'
import { showScreen } from '../../kernel/screen'
import { state } from '../../kernel/state'
import { coopToast } from '../../kernel/toast'
import { activeProject, type CodeProjectState, isBusy, newProject, waitsForPerson } from '../project'
import { eventFrom, recordOf } from './event'
import { removeClosed, showEvent } from './show-event'

/** The host of the room; undefined until the room has sent its participants. */
const host = () => coopParticipant(state.coopSession?.meta.host)
const hostName = () => host()?.name || t('Anfitrião')

/** The greatest length of a suggestion, in characters. */
export const MAX_SUGGESTION_CHARS = 4000

/** One of the host's projects, as the room describes it. It has no engine here, and nothing in it can be changed. */
interface WatchedProject extends CodeProjectState {
  /** The project's name at the host; empty until the room has sent it. */
  name: string
  isAtWork: boolean
}

const newWatchedProject = ({ live, at, selfId }: Room) => {
  const project: WatchedProject = {
    ...newProject(''),
    name: '',
    isAtWork: false,
    get pasta() {
      return [hostName(), project.name].filter(Boolean).join('/')
    },
    status: {
      text: () =>
        t(host()?.online === false ? 'O anfitrião não está na sala agora.' : 'Assistindo à sessão do anfitrião…'),
      tone: 'carregando',
    },
  }
  project.suggestToHost = text => {
    const byName = coopSelf()?.name || t('Convidado')
    const suggestion = {
      by: selfId,
      byName,
      text: text.slice(0, MAX_SUGGESTION_CHARS),
      ts: live.serverTimestamp(),
      status: 'pending',
    }
    live.push(at('code/suggestions'), suggestion).catch(() => {
      project.mensagens.push({ tipo: 'erro', texto: 'A mensagem não foi enviada.' })
      redraw()
    })
  }
  return project
}

/** What this window watches in its room. */
interface Watching {
  /** The projects by their keys in the room; none if the host's version of the program doesn't send them. */
  projects: Map<string, WatchedProject>
  /** The projects by the ids of their sessions. */
  sessions: Map<string, WatchedProject>
  /** The first project, which is there even before the room has sent any. */
  first: WatchedProject
  /** The project that the person is watching, or has watched last. */
  shown: WatchedProject
  /** Whether the person selected that project. */
  isChosen: boolean
  /** Callbacks that stop listening to the room. */
  ends: (() => void)[]
}

/** Null until the person first watches in a room. */
let watching: Watching | null = null

/** Takes in the host's list of projects: their names, sessions, whether their agents work, and what is open there. */
const updateProjects = (room: Room, { projects, sessions, first }: Watching, received: unknown) => {
  const entries = recordOf(received)
  for (const [key, entry] of Object.entries(entries)) {
    const { name, session } = recordOf(entry)
    if (typeof name !== 'string') continue
    const project = projects.get(key) ?? (projects.size ? newWatchedProject(room) : first)
    project.name = name.slice(0, 200)
    projects.set(key, project)
    sessions.set(`${session}`, project)
  }
  for (const [key, project] of projects) {
    const { isBusy, open } = recordOf(entries[key])
    project.isAtWork = isBusy === true
    removeClosed(project, Array.isArray(open) ? open : [])
  }
}

const receiveEvent = ({ sessions, first }: Watching, received: unknown) => {
  const event = eventFrom(received)
  const project = sessions.get(event?.data.sessionID ?? '')
  if (event) showEvent(project ?? first, event, !!project)
}

/** Unless the person has selected a project, shows the first one in which something happens. */
const showFirstActive = (watching: Watching) => {
  const { projects, shown, isChosen } = watching
  if (isChosen || shown.texto || shown.mensagens.length) return
  const first = [...projects.values()].find(({ mensagens }) => mensagens.length)
  if (!first) return
  watching.shown = first
  if (state.codeAssistido === shown) state.codeAssistido = first
}

const startWatching = (room: Room) => {
  const shown = newWatchedProject(room)
  const started: Watching = { projects: new Map(), sessions: new Map(), first: shown, shown, isChosen: false, ends: [] }
  const { live, at } = room
  started.ends.push(
    // Before the events, which belong to these projects.
    live.onValue(at('code/session/projects'), snapshot => {
      updateProjects(room, started, snapshot.val())
      redraw()
    }),
    live.onChildAdded(at('code/events'), snapshot => {
      receiveEvent(started, snapshot.val())
      showFirstActive(started)
      redraw()
    }),
    // In the room of a thread, the host can stop showing the agents at any time.
    live.onValue(at('meta/code'), snapshot => {
      if (snapshot.val() || room.ended) return
      codeSairDoViewer()
      coopToast(t('O anfitrião não mostra mais o que os agentes dele fazem.'))
    }),
  )
  room.onEnd.push(codeSairDoViewer)
  return started
}

/** Shows the host's projects in place of the person's own, whose agents go on working. */
export const codeAssistirSessao = () => {
  const { room, meta } = state.coopSession ?? {}
  if (!room || !meta?.code) return coopToast(t('Entre numa sala CO-OP primeiro.'))
  watching ??= startWatching(room)
  state.codeAssistido = watching.shown
  showScreen('code')
}

/** Stops watching, and forgets what was shown. */
export const codeSairDoViewer = () => {
  for (const end of watching?.ends ?? []) end()
  watching = null
  if (!state.codeAssistido) return
  state.codeAssistido = null
  if (!activeProject()) showScreen('grid')
  redraw()
}

const choose = (project: WatchedProject) => {
  Object.assign(watching!, { shown: project, isChosen: true })
  state.codeAssistido = project
  redraw()
}

/** A mark beside a project's name, while its agent works or waits for the person. */
export const workMark = (project: CodeProjectState, isAtWork = isBusy(project)) => {
  if (waitsForPerson(project)) return html`<span class="waits">aguarda</span>`
  return isAtWork ? spinner() : nothing
}

/** The list of the host's projects. */
export const watchedList = () => {
  const { projects } = watching ?? {}
  if (!state.codeAssistido || !projects?.size) return nothing
  const sorted = [...projects.values()].sort((a, b) => a.name.localeCompare(b.name))
  return html`<div class="row fine cap">${hostName()}</div>
    <div id="codeAssistidos">${sorted.map(project => {
      const isShown = project === state.codeAssistido
      return html`<div class="project ${isShown ? 'on' : ''}">
        <button class="nav" aria-current=${isShown} @click=${() => choose(project)}>
          ${icon('eye')}<span class="cut">${project.name}</span>${workMark(project, project.isAtWork)}
        </button>
      </div>`
    })}</div>`
}
