import { addAccountHooks } from '../../account/lifecycle'
import { frame } from '../../kernel/frame'
import { integrations } from '../../settings/integrations'
import { inviteWays } from '../room/dialog'
import { roomParts } from '../room/session'
import { coopInvites, coopWatchInvites } from './cards'
import { colleagues, loadColleagues } from './colleagues'
import { chatShareAtualizarBadges, chatShareButtons, chatShareSettings } from './team-chats'

inviteWays.add(
  { name: 'team-chats', order: 10, view: chatShareButtons },
  { name: 'colleagues', order: 20, view: colleagues },
)

/** How often the list of colleagues is loaded again during a session, in ms: somebody may leave the company, or join it. */
const COLLEAGUES_REFRESH_MS = 300_000

// `readersOf` needs the list: a model may use the company's knowledge if only colleagues are in the room.
roomParts.add({
  name: 'colleagues',
  order: 60,
  begin(_, room) {
    void loadColleagues()
    const refresh = setInterval(loadColleagues, COLLEAGUES_REFRESH_MS)
    room.onEnd.push(() => clearInterval(refresh))
  },
})

integrations.add({ name: 'team-chats', order: 20, onShow: chatShareAtualizarBadges, view: chatShareSettings })

frame.float.add({ name: 'coop-invites', order: 20, view: coopInvites })

let stop: (() => void) | undefined

addAccountHooks({
  name: 'coop-invites',
  order: 70,
  async shown(user) {
    stop?.()
    stop = await coopWatchInvites(user)
  },
  end: () => stop?.(),
})
