import { setImmediate as pause } from 'node:timers/promises'
import type { Statement, Store } from '../store'

/** The id of a passage is base × IDS_PER_BASE + n, so each base is a range of ids, which the search index filters at no cost. */
export const IDS_PER_BASE = 2 ** 26

/** The first and the last id that a base's passages may have. */
export const rangeOf = (base: number) => [base * IDS_PER_BASE, (base + 1) * IDS_PER_BASE - 1]

/**
 * Ids are never used again (`autoincrement`): what is still being written into a deleted base can't end up in another one.
 *
 * Only a document that is `ready` is visible. So it appears and disappears as a whole, although its passages are written and
 * deleted a few at a time.
 */
const TABLES = {
  knowledge_bases: `id integer primary key autoincrement, owner text not null unique, updated_at integer not null, health text,
    hits integer not null default 0, misses integer not null default 0, last_hit_at integer`,
  knowledge_docs: `id integer primary key autoincrement, base integer not null, key text not null, name text not null,
    size integer not null, added_by text not null, date integer not null, md text not null, resumo text not null,
    ready integer not null default 0`,
  knowledge_sizes: 'doc integer primary key, account text not null, size integer not null',
  passages: `id integer primary key, base integer not null, doc integer not null, heads text not null, text text not null,
    words text not null, revised integer not null, check (id / ${IDS_PER_BASE} = base)`,
}
const INDEXES = {
  knowledge_docs_unready: 'knowledge_docs (date) where not ready',
  knowledge_sizes_account: 'knowledge_sizes (account)',
  passages_doc: 'passages (doc)',
  passages_revised: 'passages (doc) where revised',
}
/** Tables and indexes that `makeTables` can't make. */
const OTHERS = [
  'create unique index if not exists knowledge_docs_key on knowledge_docs (base, key) where ready',
  `create table if not exists concepts (
    doc integer not null, id text not null, label text not null, type text not null, summary text not null,
    primary key (doc, id)
  ) strict, without rowid`,
  `create table if not exists relations (
    doc integer not null, source text not null, target text not null, relation text not null,
    primary key (doc, source, target, relation)
  ) strict, without rowid`,
  `create virtual table if not exists passage_words using fts5(
    body, content='', contentless_delete=1, tokenize='unicode61 remove_diacritics 2', prefix='5'
  )`,
  `create virtual table if not exists known_words using fts5vocab(passage_words, 'row')`,
]

/** Passages deleted at a time: the database runs on the service's own thread, and blocks all requests meanwhile. */
const PASSAGES_AT_ONCE = 200

/** Deletes all rows of a document that isn't ready. */
export const deleteDocumentRows = async (store: Store, doc: number) => {
  const batch = `select id from passages where doc = ? limit ${PASSAGES_AT_ONCE}`
  const remove = (where: string): Statement => [`delete from ${where}`, [doc]]
  for (;;) {
    const removed = await store.batch(
      [remove(`passage_words where rowid in (${batch})`), remove(`passages where id in (${batch})`)],
      'write',
    )
    if (!removed[1].rowsAffected) break
    await pause()
  }
  await store.batch(
    [
      remove('concepts where doc = ?'),
      remove('relations where doc = ?'),
      remove('knowledge_sizes where doc = ?'),
      remove('knowledge_docs where not ready and id = ?'),
    ],
    'write',
  )
}

/** Milliseconds after which a document that isn't ready must be left over from a service that has ended. */
const ABANDONED_MS = 60 * 60 * 1000

export const openTables = async (store: Store) => {
  await store.makeTables(TABLES, INDEXES)
  await store.batch(OTHERS, 'write')
  const { rows } = await store.execute('select id from knowledge_docs where not ready and date < ?', [
    Date.now() - ABANDONED_MS,
  ])
  for (const { id } of rows) await deleteDocumentRows(store, id)
}
