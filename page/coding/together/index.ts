import { addAccountHooks } from '../../account/lifecycle'
import { agentRoom, sharingProgress } from '../../coop/guests/tab-values'
import { coopJoinSession } from '../../coop/room/lifecycle'
import { coopIsHost, coopSelfIdProvavel, roomParts } from '../../coop/room/session'
import { state } from '../../kernel/state'

/** Notes the room when the page is left, so that a reload leads both the host and those who watch back into it. */
const rememberRoom = () => {
  const { coopSession: session, codeAssistido: watched } = state
  const isAgentRoom = session?.room && !session.thread && (watched || coopIsHost())
  if (isAgentRoom) agentRoom.set(`${session.selfId} ${session.room!.code}`)
}

// Colleagues can watch coding agents in a room, and suggest prompts for them.
if (window.velmoraCode) {
  roomParts.add({
    name: 'code',
    order: 20,
    async begin(session, room) {
      const isAfterReload = !!agentRoom.get()
      if (!session.thread) (await import('../module')).codeSalaAberta(session, room, isAfterReload)
    },
  })
  addEventListener('pagehide', rememberRoom)
  addAccountHooks({
    name: 'code-room',
    order: 70,
    shown() {
      const [id, code] = agentRoom.get().split(' ')
      const joined = code && id === coopSelfIdProvavel() ? coopJoinSession(code) : Promise.resolve(false)
      void joined.then(isIn => {
        // Not earlier, so that another reload meanwhile also leads back to the room.
        agentRoom.set('')
        // The host isn't back. If they return later, the room doesn't get what the agents did in between.
        if (!isIn) sharingProgress.set('')
      })
    },
  })
}
