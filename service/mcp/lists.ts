import type { KeyBox } from '../models/keys'
import type { Owner } from '../models/registry'
import type { Store } from '../store'

/** Lists of tool servers: people's own, and what the platform and organisations give to theirs. */
export const openLists = async (store: Store, keys: KeyBox) => {
  // Encrypted whole, since tokens and keys stand all over them.
  await store.makeTables({ mcp_lists: 'owner text primary key, sealed text not null' })
  return {
    /** Null where none was saved, or where the secret that it was sealed with is lost. */
    async of<Server>(owner: Owner): Promise<Server[] | null> {
      const { rows } = await store.execute('select sealed from mcp_lists where owner = ?', [owner])
      const opened = rows.length ? keys.open(rows[0].sealed, owner) : null
      return opened && JSON.parse(opened)
    },
    async save(owner: Owner, list: object[]) {
      await store.execute('insert or replace into mcp_lists values (?, ?)', [
        owner,
        keys.seal(JSON.stringify(list), owner),
      ])
    },
  }
}
