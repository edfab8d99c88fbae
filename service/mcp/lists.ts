import type { KeyBox } from '../models/keys'
import type { Owner } from '../models/registry'
import type { Store } from '../store'

/** Stores lists of tool servers: people's own, and those that the platform and organisations distribute. */
export const openServerLists = async (store: Store, keys: KeyBox) => {
  // Lists are encrypted as a whole, since tokens and keys can be anywhere in them.
  await store.makeTables({ mcp_lists: 'owner text primary key, sealed text not null' })
  return {
    /** Null if no list was saved, or if the secret that encrypted it is lost. */
    async of<Server>(owner: Owner): Promise<Server[] | null> {
      const { rows } = await store.execute('select sealed from mcp_lists where owner = ?', [owner])
      const decrypted = rows.length ? keys.open(rows[0].sealed, owner) : null
      return decrypted && JSON.parse(decrypted)
    },
    async save(owner: Owner, list: object[]) {
      await store.execute('insert or replace into mcp_lists values (?, ?)', [
        owner,
        keys.seal(JSON.stringify(list), owner),
      ])
    },
  }
}
