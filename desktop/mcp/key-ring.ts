import { join } from 'node:path'
import { newLine } from '../../common/line'
import { type Keeper, type Kept, nothingKept } from '../../common/mcp/kept'
import type { Keychain } from '../window'
import { openKept } from './kept'

/**
 * The account's keys to servers at addresses. They are written encrypted or not at all: without a keychain, logins last until
 * the program ends.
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
      // Logins that are still open end with the program.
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
    /** Keeps a key that the person has given for this machine. */
    put: (url: string, access: string) => keeper.keep(({ keys }) => void (keys[url] = { access })),
    /** Keeps a key that another device has got, where this one has none of its own that is let in. */
    borrow: (url: string, access: string) =>
      keeper.keep(({ keys }) => {
        const known = keys[url]
        if (known?.access !== access && (!known || known.isLent || known.refused)) keys[url] = { access, isLent: true }
      }),
  }
}
