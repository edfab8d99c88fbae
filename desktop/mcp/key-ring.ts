import { join } from 'node:path'
import { newLine } from '../../common/line'
import { type Keeper, type Kept, nothingKept } from '../../common/mcp/kept'
import type { Keychain } from '../window'
import { openKept } from './kept'

/**
 * The account's keys to servers at addresses. They are only stored encrypted: without a keychain, sign-ins last until the program
 * ends.
 */
export const openKeyRing = async (folder: string, keychain: Keychain) => {
  const file = await openKept(join(folder, 'mcp-oauth.json'), keychain, { nothing: nothingKept(), onlySealed: true })
  const kept: Kept = { ...nothingKept(), ...file.value }
  const turns = new Map<string, ReturnType<typeof newLine>>()

  const keeper: Keeper = {
    fetch,
    async keep(work) {
      const before = JSON.stringify(kept)
      const result = work(kept)
      // Unfinished sign-ins aren't stored.
      if (JSON.stringify(kept) !== before) await file.save({ ...kept, logins: {} })
      return result
    },
    inTurn(what, work) {
      const turn = turns.get(what) ?? newLine()
      turns.set(what, turn)
      return turn(work)
    },
  }

  return {
    keeper,
    keyTo: (url: string): string | undefined => kept.keys[url]?.access,
    /** Stores a key that the person has entered on this machine. */
    put: (url: string, access: string) => keeper.keep(({ keys }) => void (keys[url] = { access })),
    /** Stores a key from another device, unless this one has a key of its own that the server accepts. */
    borrow: (url: string, access: string) =>
      keeper.keep(({ keys }) => {
        const known = keys[url]
        if (known?.access !== access && (!known || known.isLent || known.refused)) keys[url] = { access, isLent: true }
      }),
  }
}
