import { addAccountHooks } from '../../account/lifecycle'
import { frame } from '../../kernel/frame'
import { state } from '../../kernel/state'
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

// `readersOf` needs the list: a model may use the company's knowledge if only colleagues are in the room.
roomParts.add({ name: 'colleagues', order: 60, begin: () => void (state.colleagues?.list ?? loadColleagues()) })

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
