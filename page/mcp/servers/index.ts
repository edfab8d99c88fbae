import { onAccount } from '../../account/lifetime'
import { edition } from '../../account/settings'
import { state } from '../../kernel/state'
import { hasTools, velmoraMcp } from './bridge'
import { dropKept, dropKeys, openKept } from './kept'
import { newWebMcp } from './web'

let running: ReturnType<typeof newWebMcp> | undefined

onAccount({
  name: 'mcp',
  order: 60,
  begin({ userId }) {
    running?.end()
    openKept(`${userId}`)
    running = newWebMcp(`${userId}`)
    Object.assign(velmoraMcp, running)
  },
  shown: () => (hasTools() ? running?.list() : undefined),
  end() {
    running?.end()
    running = undefined
    void (edition.backend ? dropKept() : dropKeys(`${state.currentUser?.userId}`))
  },
})
