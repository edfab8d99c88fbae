import { addAccountHooks } from '../../account/lifecycle'
import { edition } from '../../account/settings'
import { state } from '../../kernel/state'
import { mayUseTools, velmoraMcp } from './bridge'
import { newDesktopMcp } from './desktop'
import { clearKeys, clearStore, openStore } from './store'
import { newWebMcp } from './web'

/** The desktop's functions for tool servers, if there are any. After a sign-in, the page's own replace them in `window`. */
const shell = window.velmoraMcp

let running: ReturnType<typeof newWebMcp> | undefined

addAccountHooks({
  name: 'mcp',
  order: 60,
  begin({ userId }) {
    running?.end()
    openStore(`${userId}`)
    running = shell ? newDesktopMcp(`${userId}`, shell) : newWebMcp(`${userId}`)
    Object.assign(velmoraMcp, running)
    if (shell) Object.assign(window, { velmoraMcp: { ...shell, ...running } })
  },
  shown: () => (mayUseTools() ? running?.list() : undefined),
  end() {
    running?.end()
    running = undefined
    void (edition.backend ? clearStore() : clearKeys(`${state.currentUser?.userId}`))
  },
})
