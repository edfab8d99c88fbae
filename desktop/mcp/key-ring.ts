import { join } from 'node:path'
import { emptyMcpData, type McpData, type McpStore } from '../../common/mcp/store'
import { newQueue } from '../../common/queue'
import type { Keychain } from '../window'
import { openEncryptedFile } from './encrypted-file'

/**
 * The account's keys to servers at addresses. They are only stored encrypted: without a keychain, sign-ins last until the account
 * signs out or the program ends.
 */
export const openKeyRing = async (folder: string, keychain: Keychain) => {
  const file = await openEncryptedFile(join(folder, 'mcp-oauth.json'), keychain, {
    empty: emptyMcpData(),
    onlyEncrypted: true,
  })
  const data: McpData = { ...emptyMcpData(), ...file.value }
  const queues = new Map<string, ReturnType<typeof newQueue>>()

  const store: McpStore = {
    fetch,
    async withData(work) {
      const before = JSON.stringify(data)
      const result = work(data)
      // Unfinished sign-ins aren't stored.
      if (JSON.stringify(data) !== before) await file.save({ ...data, logins: {} })
      return result
    },
    runLocked(name, work) {
      const queue = queues.get(name) ?? newQueue()
      queues.set(name, queue)
      return queue(work)
    },
  }

  return {
    store,
    keyTo: (url: string): string | undefined => data.keys[url]?.access,
    /** Stores a key that the person has entered on this machine. */
    putKey: (url: string, access: string) => store.withData(({ keys }) => void (keys[url] = { access })),
    /** Stores a key from another device, unless this one has a key of its own that the server accepts. */
    borrowKey: (url: string, access: string) =>
      store.withData(({ keys }) => {
        const existing = keys[url]
        if (existing?.access !== access && (!existing || existing.isLent || existing.refused))
          keys[url] = { access, isLent: true }
      }),
  }
}
