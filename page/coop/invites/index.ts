import { onAccount } from '../../account/lifetime'
import { frame } from '../../kernel/frame'
import { integrations } from '../../settings/integrations'
import { inviteWays } from '../room/dialog'
import { coopInvites, coopWatchInvites } from './cards'
import { chatShareAtualizarBadges, chatShareButtons, chatShareSettings } from './chats'
import { colleagues } from './colleagues'

inviteWays.add(
  { name: 'team-chats', order: 10, view: chatShareButtons },
  { name: 'colleagues', order: 20, view: colleagues },
)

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
