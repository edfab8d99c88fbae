import { onAccount } from '../../account/lifetime'
import { edition } from '../../account/settings'
import { state } from '../../kernel/state'
import { hasTools, velmoraMcp } from './bridge'
import { newDesktopMcp } from './desktop'
import { dropKept, dropKeys, openKept } from './kept'
import { newWebMcp } from './web'

/** The desktop's functions for tool servers, if there are any. After a sign-in, the page's own replace them in `window`. */
const shell = window.velmoraMcp

let running: ReturnType<typeof newWebMcp> | undefined

onAccount({
  name: 'mcp',
  order: 60,
  begin({ userId }) {
    running?.end()
    openKept(`${userId}`)
    running = shell ? newDesktopMcp(`${userId}`, shell) : newWebMcp(`${userId}`)
    Object.assign(velmoraMcp, running)
    if (shell) Object.assign(window, { velmoraMcp: { ...shell, ...running } })
  },
  shown: () => (hasTools() ? running?.list() : undefined),
  end() {
    running?.end()
    running = undefined
    void (edition.backend ? dropKept() : dropKeys(`${state.currentUser?.userId}`))
  },
})
