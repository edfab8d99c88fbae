import { onAccount } from '../account/lifetime'
import { velmoraMcp } from './bridge'
import { dropKept, openKept } from './kept'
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
  shown: () => running?.list(),
  end() {
    running?.end()
    running = undefined
    void dropKept()
  },
})
