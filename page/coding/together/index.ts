import { onAccount } from '../../account/lifetime'
import { agentRoom, agentsShown } from '../../coop/guests/tab'
import { coopJoinSession } from '../../coop/room/control'
import { coopIsHost, coopSelfIdProvavel, roomParts } from '../../coop/room/session'
import { state } from '../../kernel/state'

/** Notes the room when the page is left, so that a reload leads both the host and those who watch back into it. */
const leave = () => {
  const { coopSession: session, codeAssistido: watched } = state
  const isIn = session?.room && !session.thread && (watched || coopIsHost())
  if (isIn) agentRoom.set(`${session.selfId} ${session.room!.code}`)
}

// Colleagues can watch coding agents in a room, and suggest prompts for them.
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
        // Not earlier, so that another reload meanwhile also leads back to the room.
        agentRoom.set('')
        // The host isn't back. If they return later, the room doesn't get what the agents did in between.
        if (!isIn) agentsShown.set('')
      })
    },
  })
}
