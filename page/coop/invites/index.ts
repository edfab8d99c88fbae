import { onAccount } from '../../account/lifetime'
import { frame } from '../../kernel/frame'
import { state } from '../../kernel/state'
import { integrations } from '../../settings/integrations'
import { inviteWays } from '../room/dialog'
import { roomParts } from '../room/session'
import { coopInvites, coopWatchInvites } from './cards'
import { chatShareAtualizarBadges, chatShareButtons, chatShareSettings } from './chats'
import { colleagues, loadColleagues } from './colleagues'

inviteWays.add(
  { name: 'team-chats', order: 10, view: chatShareButtons },
  { name: 'colleagues', order: 20, view: colleagues },
)

// What their company shares is told to a model whose answer only they read.
roomParts.add({ name: 'colleagues', order: 60, begin: () => void (state.colleagues?.list ?? loadColleagues()) })

integrations.add({ name: 'team-chats', order: 20, onShow: chatShareAtualizarBadges, view: chatShareSettings })

frame.float.add({ name: 'coop-invites', order: 20, view: coopInvites })

let stop: (() => void) | undefined

onAccount({
  name: 'coop-invites',
  order: 70,
  async shown(user) {
    stop?.()
    stop = await coopWatchInvites(user)
  },
  end: () => stop?.(),
})
