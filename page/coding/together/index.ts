import { onAccount } from '../../account/lifetime'
import { agentRoom, agentsShown } from '../../coop/guests/tab'
import { coopJoinSession } from '../../coop/room/control'
import { coopIsHost, coopSelfIdProvavel, roomParts } from '../../coop/room/session'
import { state } from '../../kernel/state'

/** A reload ends nothing for those who watch, nor for whoever does. */
const leave = () => {
  const { coopSession: session, codeAssistido: watched } = state
  const isIn = session?.room && !session.thread && (watched || coopIsHost())
  if (isIn) agentRoom.set(`${session.selfId} ${session.room!.code}`)
}

/** Colleagues watch a coding agent in a room of its own, and suggest what to ask it. */
if (window.velmoraCode) {
  roomParts.add({
    name: 'code',
    order: 20,
    async begin(session, room) {
      if (!session.thread) (await import('../inside')).codeSalaAberta(session, room)
    },
  })
  addEventListener('pagehide', leave)
  onAccount({
    name: 'code-room',
    order: 70,
    shown() {
      const [id, code] = agentRoom.get().split(' ')
      const isBack = code && id === coopSelfIdProvavel() ? coopJoinSession(code) : Promise.resolve(false)
      void isBack.then(isIn => {
        // Until then, another reload is on the same way back.
        agentRoom.set('')
        // Whoever comes there later shows nothing of what was done outside of it.
        if (!isIn) agentsShown.set('')
      })
    },
  })
}
