import type { AccountCopy } from '../../../common/mcp/keys'
import { syncServers } from '../../../common/mcp/merging'
import { readOwnServers, saveOwnServers } from '../../../common/mcp/servers'
import type { McpStore } from '../../../common/mcp/store'
import { callService } from '../../account/call-service'
import { edition } from '../../account/settings'
import { isEqual } from '../../threads/changes'

/* The service has a copy of the account's own cloud servers, so that one installation and one sign-in serve all devices. */

/** How long the service may take to answer about tool servers, in ms: the device's own list waits for it. */
export const SERVICE_TIMEOUT_MS = 10_000

/** Syncs this device's list with the account's copy. After a failure, the device keeps to its own list, and tries again later. */
export const newAccountCopy = ({ withData }: McpStore): AccountCopy => {
  let lastSyncAt = 0
  let syncing = Promise.resolve()

  const sync = async () => {
    lastSyncAt = Date.now()
    // Changes from other devices are merged first, or this device's list would undo them.
    const { lista: serviceList = [] } = await callService(readOwnServers, {}, { timeout: SERVICE_TIMEOUT_MS })
    const lista = await withData(kept => syncServers(kept, serviceList))
    if (lista && !isEqual(lista, serviceList))
      await callService(saveOwnServers, { lista }, { timeout: SERVICE_TIMEOUT_MS })
  }

  /** Syncs one after the other, so that the latest change wins. */
  const push = () => {
    if (edition.backend) {
      syncing = syncing.then(sync).catch(() => {
        lastSyncAt = 0
      })
    }
    return syncing
  }

  return { push, pull: atOnce => (atOnce || Date.now() - lastSyncAt > 30_000 ? push() : syncing) }
}
