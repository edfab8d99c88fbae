import type { Room } from '../../coop/room/room'
import { coopParticipant, coopSelf } from '../../coop/room/session'
import { icon, spinner } from '../../kernel/icon'
import { t } from '../../kernel/language'
import { html, nothing, redraw } from '../../kernel/markup'
import { coopToast } from '../../kernel/notice'
import { showScreen } from '../../kernel/screen'
import { state } from '../../kernel/state'
import { activeProject, type CodeProjectState, isBusy, newProject, waitsForPerson } from '../project'
import { eventFrom, recordOf } from './event'
import { keepOpen, showEvent } from './present'

/** The room may not have said yet who is in it. */
const host = () => coopParticipant(state.coopSession?.meta.host)
const hostName = () => host()?.name || t('Anfitrião')

/** A suggestion is at most so long. */
export const LONGEST = 4000

/** One of the host's projects, as the room tells it. There is no engine behind it, and nothing of it can be changed. */
interface Watched extends CodeProjectState {
  /** What the host calls it; empty until the room has told of one. */
  name: string
  isAtWork: boolean
}

const newWatched = ({ live, at, selfId }: Room) => {
  const project: Watched = {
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
  project.suggest = text => {
    const byName = coopSelf()?.name || t('Convidado')
    const suggestion = {
      by: selfId,
      byName,
      text: text.slice(0, LONGEST),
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

/** What this window watches in the room that it is in. */
interface Watching {
  /** By their places in the room. A host with another version of the program names none. */
  projects: Map<string, Watched>
  /** By the sessions of the host's engine. */
  sessions: Map<string, Watched>
  /** The first one, also before it has a name. */
  first: Watched
  /** The one that the person looks at, or did last. */
  shown: Watched
  /** They have chosen it. */
  isChosen: boolean
  /** What ends that this window hears of it. */
  ends: (() => void)[]
}

/** Null until somebody looks at it. */
let watching: Watching | null = null

/** What the host says of each project: its name, whose events are its own, whether its agent works, and what is open there. */
const takeProjects = (room: Room, { projects, sessions, first }: Watching, told: unknown) => {
  const parts = recordOf(told)
  for (const [place, part] of Object.entries(parts)) {
    const { name, session } = recordOf(part)
    if (typeof name !== 'string') continue
    const project = projects.get(place) ?? (projects.size ? newWatched(room) : first)
    project.name = name.slice(0, 200)
    projects.set(place, project)
    sessions.set(`${session}`, project)
  }
  for (const [place, project] of projects) {
    const { isBusy, open } = recordOf(parts[place])
    project.isAtWork = isBusy === true
    keepOpen(project, Array.isArray(open) ? open : [])
  }
}

const hear = ({ sessions, first }: Watching, told: unknown) => {
  const event = eventFrom(told)
  const project = sessions.get(event?.data.sessionID ?? '')
  if (event) showEvent(project ?? first, event, !!project)
}

/** Whoever has chosen none sees the first one in which something happens. */
const showFirst = (watching: Watching) => {
  const { projects, shown, isChosen } = watching
  if (isChosen || shown.texto || shown.mensagens.length) return
  const first = [...projects.values()].find(({ mensagens }) => mensagens.length)
  if (!first) return
  watching.shown = first
  if (state.codeAssistido === shown) state.codeAssistido = first
}

const begin = (room: Room) => {
  const shown = newWatched(room)
  const begun: Watching = { projects: new Map(), sessions: new Map(), first: shown, shown, isChosen: false, ends: [] }
  const { live, at } = room
  begun.ends.push(
    // The names come before the events.
    live.onValue(at('code/session/projects'), told => {
      takeProjects(room, begun, told.val())
      redraw()
    }),
    live.onChildAdded(at('code/events'), told => {
      hear(begun, told.val())
      showFirst(begun)
      redraw()
    }),
    // In a thread's room, the host may stop it at any time.
    live.onValue(at('meta/code'), told => {
      if (told.val() || room.ended) return
      codeSairDoViewer()
      coopToast(t('O anfitrião não mostra mais o que os agentes dele fazem.'))
    }),
  )
  room.onEnd.push(codeSairDoViewer)
  return begun
}

/** Shows the host's work in the place of the own projects, which go on. */
export const codeAssistirSessao = () => {
  const { room, meta } = state.coopSession ?? {}
  if (!room || !meta?.code) return coopToast(t('Entre numa sala CO-OP primeiro.'))
  watching ??= begin(room)
  state.codeAssistido = watching.shown
  showScreen('code')
}

const codeSairDoViewer = () => {
  for (const end of watching?.ends ?? []) end()
  watching = null
  if (!state.codeAssistido) return
  state.codeAssistido = null
  if (!activeProject()) showScreen('grid')
  redraw()
}

const choose = (project: Watched) => {
  Object.assign(watching!, { shown: project, isChosen: true })
  state.codeAssistido = project
  redraw()
}

/** How a project stands, beside its name. */
export const workMark = (project: CodeProjectState, isAtWork = isBusy(project)) => {
  if (waitsForPerson(project)) return html`<span class="waits">aguarda</span>`
  return isAtWork ? spinner() : nothing
}

/** The host's projects. */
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
