import { announce } from '../../kernel/announce'
import { t } from '../../kernel/language'
import { redraw } from '../../kernel/markup'
import { coopSafeColor, coopSafeUrl } from '../../kernel/person'
import { state } from '../../kernel/state'
import { coopToast } from '../../kernel/toast'
import { isEqual } from '../../threads/changes'
import { checkLocalServerOnline } from '../../threads/kind'
import { saveThread } from '../../threads/store'
import { isDefaultThreadTitle, type Thread } from '../../threads/thread'
import { ownColor, type ParticipantRecords } from './colors'
import { hostQuestionTexts } from './hosting'
import { coopApplyGuestKind, coopEndSession, pendingEntry } from './lifecycle'
import { distinctNames } from './names'
import { leaveRoom, type Room, wasRemoved } from './room'
import {
  COOP_COLORS,
  coopIsHost,
  coopParticipant,
  type Participant,
  type RoomMeta,
  roomParts,
  type Session,
} from './session'

const participant = (id: string, name: string, entry: Record<string, unknown>): Participant => ({
  id,
  name,
  color: coopSafeColor(entry.color) || COOP_COLORS[0],
  // Anybody with the link can be a guest. The server of a guest's picture would learn everybody's IP address.
  avatar: entry.guest === true ? null : coopSafeUrl(entry.avatar),
  online: entry.online !== false,
  localMode: entry.localMode === true,
  guest: entry.guest === true,
})

/** Call it once the host has removed the room, or this person from it. Guests can go on reading, for others the session ends. */
const handleRoomEnd = (session: Session, room: Room, isRemoved = false) => {
  if (session.isOver) return
  session.isOver = true
  const isGuest = state.currentUser?.guest
  if (isGuest) {
    session.participants = session.participants.map(one => ({ ...one, online: false }))
    void leaveRoom(room, 'gone')
    redraw()
  } else coopEndSession()
  const endedText = isGuest
    ? 'O anfitrião encerrou a sessão CO-OP. Você pode continuar lendo, mas para promptar crie sua conta gratuita.'
    : 'O anfitrião encerrou a sessão CO-OP.'
  coopToast(t(isRemoved ? 'O anfitrião tirou você desta sala.' : endedText))
}

const followPeople = (session: Session, room: Room, people: ParticipantRecords | null) => {
  // The room was removed, which `followMeta` handles.
  if (!people) return
  if (!people[session.selfId]) {
    // Either the host has removed this person, or the room was opened anew while they were offline.
    const end = (isRemoved?: boolean) => handleRoomEnd(session, room, isRemoved)
    return void wasRemoved(room).then(end, () => end())
  }
  const color = ownColor(people, session.selfId)
  if (color !== people[session.selfId].color) {
    // After a failure, the next change to the participants tries again.
    room.write({ [`participants/${session.selfId}/color`]: color }).catch(() => {})
  }
  const names = distinctNames(people, session.meta.host)
  session.participants = Object.entries(people).map(([id, entry]) => participant(id, names.get(id)!, entry))
  session.hasParticipantList = true
  const { thread } = session
  const members = session.participants.map(({ name, color, avatar, online }) => ({ name, color, avatar, online }))
  if (thread && !isEqual(thread.coopMembers, members)) {
    thread.coopMembers = members
    void saveThread(thread)
  }
  coopApplyGuestKind()
  redraw()
}

/** Sends a thread's new title to its room, if this person is the host. Joiners can rename their copies for themselves. */
export const publishTitle = async (thread: Thread) => {
  // The thread's room may still be opening.
  await pendingEntry(thread)
  const { coopSession: session } = state
  if (session?.thread !== thread || !session.room || session.room.ended || !coopIsHost()) return
  session.room.write({ 'meta/threadTitle': thread.title.slice(0, 200) }).catch(() => {}) // Somebody else is the host by now.
}

const applyTitle = ({ thread, meta }: Session, title = '') => {
  if (!thread?.coopGuest || !title || thread.title === title) return
  if (thread.title !== meta.threadTitle && !isDefaultThreadTitle(thread.title)) return
  thread.title = title
  void saveThread(thread)
}

const followMeta = (session: Session, room: Room, meta: RoomMeta | null) => {
  if (!meta?.host) return handleRoomEnd(session, room)
  const { host: previousHost, next: candidate } = session.meta
  applyTitle(session, meta.threadTitle)
  session.meta = meta
  const isMine = meta.host === session.selfId
  // Only once per choice: two devices of the host with different languages would overwrite each other forever.
  const lang = isMine ? state.i18nLang : undefined
  if (lang && lang !== session.lang && lang !== meta.hostLang) void room.write({ 'meta/hostLang': lang })
  session.lang = lang
  if (previousHost && previousHost !== meta.host) {
    coopToast(
      isMine
        ? t('Você agora é o anfitrião desta sessão.')
        : t('{nome} agora é o anfitrião desta sessão.', {
            nome: coopParticipant(meta.host)?.name || t('outro participante'),
          }),
    )
  }
  if (meta.next === session.selfId && candidate !== meta.next) announce(hostQuestionTexts(session).join(' '))
  if (isMine && previousHost === meta.host && candidate && !meta.next && coopParticipant(candidate)) {
    coopToast(t('{nome} prefere não liderar agora.', { nome: coopParticipant(candidate)!.name }))
  }
  redraw()
}

/** Tells the room if this person has a model server of their own that answers. */
const coopPublishLocalMode = async (room: Room) => {
  if ((await checkLocalServerOnline()) && !room.ended) {
    await room.write({ [`participants/${room.selfId}/localMode`]: true })
  }
}

roomParts.add({
  name: 'people',
  order: 10,
  begin(session, room) {
    room.follow('meta', meta => followMeta(session, room, meta))
    room.follow('participants', people => followPeople(session, room, people))
    coopPublishLocalMode(room).catch(() => {}) // The others then assume that there is none.
  },
})
