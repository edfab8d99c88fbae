import type { Keeper } from '../../../common/mcp/kept'
import type { Copy } from '../../../common/mcp/keys'
import { exchanged } from '../../../common/mcp/merging'
import { readOwnServers, saveOwnServers } from '../../../common/mcp/servers'
import { ask } from '../../account/ask'
import { edition } from '../../account/settings'
import { same } from '../../threads/changes'

/* The service has a copy of the account's own cloud servers, so that one installation and one sign-in serve all devices. */

/** How long the service may take to answer about tool servers, in ms: the device's own list waits for it. */
export const PATIENCE = 10_000

/** Syncs this device's list with the account's copy. After a failure, the device keeps to its own list, and tries again later. */
export const newCopy = ({ keep }: Keeper): Copy => {
  let asked = 0
  let meeting = Promise.resolve()

  const meet = async () => {
    asked = Date.now()
    // Changes from other devices are merged first, or this device's list would undo them.
    const { lista: there = [] } = await ask(readOwnServers, {}, { timeout: PATIENCE })
    const lista = await keep(kept => exchanged(kept, there))
    if (lista && !same(lista, there)) await ask(saveOwnServers, { lista }, { timeout: PATIENCE })
  }

  /** Syncs one after the other, so that the latest change wins. */
  const push = () => {
    if (edition.backend) {
      meeting = meeting.then(meet).catch(() => {
        asked = 0
      })
    }
    return meeting
  }

  return { push, pull: atOnce => (atOnce || Date.now() - asked > 30_000 ? push() : meeting) }
}
