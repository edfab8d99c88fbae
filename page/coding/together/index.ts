import { roomParts } from '../../coop/room/session'

/** Colleagues watch a coding agent in a room of its own, and suggest what to ask it. */
if (window.velmoraCode) {
  roomParts.add({
    name: 'code',
    order: 20,
    async begin(session, room) {
      if (!session.thread) (await import('../inside')).codeSalaAberta(session, room)
    },
  })
}
