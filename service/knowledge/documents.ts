import { setImmediate as pause } from 'node:timers/promises'
import type { KnowledgeGraph } from '../../common/knowledge'
import { Refusal } from '../api/refusal'
import type { Statement, Store } from '../store'
import { spaceHanCharacters } from '../words'
import { mergeGraphs } from './graph'
import { cleanText, cutPassages, type Passage } from './passages'
import { deleteDocumentRows, IDS_PER_BASE } from './tables'

/** The owner of a knowledge base: `thread:<account>:<thread>` or `project:<id>`. */
export type BaseOwner = `thread:${string}` | `project:${string}`

export interface IndexedPassage extends Passage {
  /** Words that people may search for the passage with, from the analysis. */
  words: string
  /** Whether the passage is from a person's own text about the document, not from the document itself. */
  revised: boolean
}

export interface NewDocument {
  /** Identifies the document, and is the same in every base. */
  key: string
  name: string
  size: number
  /** The account that added it. */
  addedBy: string
  date: number
  /** The structured analysis. */
  md: string
  /** The summary. */
  resumo: string
  passages: IndexedPassage[]
  graph: KnowledgeGraph
}

const markChanged = (base: number): Statement => [
  'update knowledge_bases set updated_at = ?, health = null where id = ?',
  [Date.now(), base],
]

export const baseIdOf = async (store: Store, owner: BaseOwner): Promise<number | null> => {
  const { rows } = await store.execute('select id from knowledge_bases where owner = ?', [owner])
  return rows.length ? rows[0].id : null
}

/** The most characters of an account's documents. Copies count too, since a small request can make many of them. */
const MAX_ACCOUNT_CHARS = 1024 ** 3

const reserveSpace = async (store: Store, doc: number, { addedBy, md, resumo, passages }: NewDocument) => {
  const size = passages.reduce((sum, { text, words }) => sum + text.length + words.length, md.length + resumo.length)
  const { rowsAffected } = await store.execute(
    `insert into knowledge_sizes
      select ?, ?, ? where (select total(size) from knowledge_sizes where account = ?) + ? <= ${MAX_ACCOUNT_CHARS}`,
    [doc, addedBy, size, addedBy, size],
  )
  if (!rowsAffected) {
    throw new Refusal(413, 'Seus documentos já ocupam todo o espaço das bases. Remova alguns e tente de novo.')
  }
}

/** Passages written at a time: the database runs on the service's own thread, and blocks all requests meanwhile. */
const PASSAGES_AT_ONCE = 20

const writePassages = async (store: Store, base: number, doc: number, { name, passages }: NewDocument) => {
  const first = base * IDS_PER_BASE
  for (let at = 0; at < passages.length; at += PASSAGES_AT_ONCE) {
    const statements = passages
      .slice(at, at + PASSAGES_AT_ONCE)
      .flatMap(({ heads, text, words, revised }): Statement[] => [
        [
          `insert into passages select coalesce(max(id), ?) + 1, ?, ?, ?, ?, ?, ? from passages where id between ? and ?`,
          [first, base, doc, heads, text, words, revised ? 1 : 0, first, first + IDS_PER_BASE - 1],
        ],
        [
          'insert into passage_words (rowid, body) values (last_insert_rowid(), ?)',
          [spaceHanCharacters([`${name} › ${heads}`, text, words].join('\n'))],
        ],
      ])
    await store.batch(statements, 'write')
    await pause()
  }
}

interface ListedDocument {
  id: number
  key: string
  date: number
  addedBy: string
}

/** The documents of a base, the oldest first, or only the one with the given key. */
const listDocuments = async (store: Store, owner: BaseOwner, key?: string): Promise<ListedDocument[]> => {
  const { rows } = await store.execute(
    `select d.id, d.key, d.date, d.added_by as addedBy from knowledge_docs d
      join knowledge_bases b on b.id = d.base where d.ready and b.owner = ? ${key === undefined ? '' : 'and d.key = ?'}
      order by d.date, d.id`,
    key === undefined ? [owner] : [owner, key],
  )
  return rows
}

export const findDocument = async (store: Store, owner: BaseOwner, key: string): Promise<ListedDocument | undefined> =>
  (await listDocuments(store, owner, key))[0]

/** Keeps a person's own text about a document that is added again: a new analysis never replaces it. */
const withOwnText = async (store: Store, owner: BaseOwner, document: NewDocument): Promise<NewDocument> => {
  if (document.passages.some(({ revised }) => revised)) return document
  const stored = await readDocument(store, owner, document.key)
  const ownPassages = stored?.passages.filter(({ revised }) => revised)
  return ownPassages?.length
    ? { ...document, md: stored!.md, passages: [...document.passages, ...ownPassages] }
    : document
}

/**
 * Adds a document in the place of the one with the same key, and of the `replaced` ones. `mayReplace` gets the document with the
 * same key, or undefined if there is none, and can refuse. All new rows are written before they take the place of the old ones.
 * If another change came first, this starts again. Resolves to 'old' after a refusal, and to 'nothing' if the base was deleted
 * meanwhile.
 */
export const addDocument = async (
  store: Store,
  owner: BaseOwner,
  incoming: NewDocument,
  mayReplace: (stored?: ListedDocument) => boolean = () => true,
  replaced: ListedDocument[] = [],
): Promise<'new' | 'old' | 'nothing'> => {
  const { key, name, size, date, resumo, graph } = incoming
  const stored = await findDocument(store, owner, key)
  if (!mayReplace(stored)) return 'old'
  const document = stored ? await withOwnText(store, owner, incoming) : incoming
  const { md } = document
  // A document stays with the person who added it first, whoever adds it again or replaces it by a newer version.
  const { addedBy } = stored ?? replaced[0] ?? incoming
  const now = Date.now()
  await store.execute('insert into knowledge_bases (owner, updated_at) values (?, ?) on conflict do nothing', [
    owner,
    now,
  ])
  const base = (await baseIdOf(store, owner))!
  const { rows } = await store.execute(
    `insert into knowledge_docs (base, key, name, size, added_by, date, md, resumo) values (?, ?, ?, ?, ?, ?, ?, ?)
      returning id`,
    [base, key, name, size, addedBy, now, md, resumo],
  )
  const doc: number = rows[0].id
  try {
    await reserveSpace(store, doc, document)
    await writePassages(store, base, doc, document)
    const [retired, published] = await store.batch(
      [
        [
          `update knowledge_docs set ready = 0, date = ?1 where ready and base = ?2 and id in (select value from json_each(?3))
            and ?5 is (select id from knowledge_docs where ready and base = ?2 and key = ?4) returning id`,
          [now, base, JSON.stringify([stored, ...replaced].map(one => one?.id)), key, stored?.id ?? null],
        ],
        [
          `update knowledge_docs set ready = 1, date = ?
            where id = ? and exists (select 1 from knowledge_bases where id = base)
            and not exists (select 1 from knowledge_docs where ready and base = ? and key = ?) and (? or changes())`,
          [date, doc, base, key, stored ? 0 : 1],
        ],
        [
          `insert or ignore into concepts select ?, value ->> 'id', value ->> 'label', value ->> 'type',
            value ->> 'summary' from json_each(?)`,
          [doc, JSON.stringify(graph.nodes)],
        ],
        [
          `insert or ignore into relations select ?, value ->> 'source', value ->> 'target', value ->> 'relation'
            from json_each(?)`,
          [doc, JSON.stringify(graph.edges)],
        ],
        markChanged(base),
      ],
      'write',
    )
    for (const { id } of retired.rows) await deleteDocumentRows(store, id)
    if (published.rowsAffected) return 'new'
    await deleteDocumentRows(store, doc)
    return (await baseIdOf(store, owner)) === base
      ? addDocument(store, owner, incoming, mayReplace, replaced)
      : 'nothing'
  } catch (error) {
    await deleteDocumentRows(store, doc)
    throw error
  }
}

/** Takes documents out of a base at once, and then deletes their rows a few at a time. */
const retire = async (
  store: Store,
  owner: BaseOwner,
  condition: string,
  args: string[],
  lastStatement: (base: number) => Statement,
) => {
  const base = await baseIdOf(store, owner)
  if (base === null) return
  const [{ rows }] = await store.batch(
    [
      [
        `update knowledge_docs set ready = 0, date = ? where ready and base = ? ${condition} returning id`,
        [Date.now(), base, ...args],
      ],
      lastStatement(base),
    ],
    'write',
  )
  for (const { id } of rows) await deleteDocumentRows(store, id)
}

export const removeDocument = (store: Store, owner: BaseOwner, key: string) =>
  retire(store, owner, 'and key = ?', [key], markChanged)

/** Deletes a base with all its documents. */
export const deleteBase = (store: Store, owner: BaseOwner) =>
  retire(store, owner, '', [], base => ['delete from knowledge_bases where id = ?', [base]])

/** The bases of all threads of a person. */
export const threadBases = async (store: Store, uid: string): Promise<BaseOwner[]> => {
  const beginning = `thread:${uid}:`
  const { rows } = await store.execute('select owner from knowledge_bases where substr(owner, 1, ?) = ?', [
    beginning.length,
    beginning,
  ])
  return rows.map(({ owner }) => owner)
}

type StoredDocument = NewDocument & { id: number }

const DOCUMENT_ID_SQL = `(select d.id from knowledge_docs d join knowledge_bases b on b.id = d.base
  where d.ready and b.owner = ? and d.key = ?)`

/** A document with its passages and its graph; undefined if the base doesn't have it. */
export const readDocument = async (
  store: Store,
  owner: BaseOwner,
  key: string,
): Promise<StoredDocument | undefined> => {
  const query = (sql: string): Statement => [sql, [owner, key]]
  const [document, passages, nodes, edges] = await store.batch(
    [
      query(
        `select id, key, name, size, added_by as addedBy, date, md, resumo from knowledge_docs where id = ${DOCUMENT_ID_SQL}`,
      ),
      query(`select heads, text, words, revised from passages where doc = ${DOCUMENT_ID_SQL} order by id`),
      query(`select id, label, type, summary from concepts where doc = ${DOCUMENT_ID_SQL}`),
      query(`select source, target, relation from relations where doc = ${DOCUMENT_ID_SQL}`),
    ],
    'read',
  )
  if (!document.rows.length) return undefined
  // The driver's rows have each value twice, by name and by index.
  const plain = <T>({ rows }: { rows: object[] }) => rows.map(row => ({ ...row })) as T[]
  return {
    ...plain<StoredDocument>(document)[0],
    passages: plain<IndexedPassage>(passages).map(one => ({ ...one, revised: !!one.revised })),
    graph: { nodes: plain(nodes), edges: plain(edges) },
  }
}

/**
 * Copies documents with their analyses. A document that the other base already has is replaced only by a newer one, and only if
 * `mayChange` allows that.
 */
export const copyDocuments = async (
  store: Store,
  from: BaseOwner,
  to: BaseOwner,
  { keys, by, mayChange }: { keys?: string[]; by: string; mayChange: (stored: ListedDocument) => boolean },
) => {
  const graphs: KnowledgeGraph[] = []
  const stored = new Map((await listDocuments(store, to)).map(one => [one.key, one]))
  for (const { key, date } of await listDocuments(store, from)) {
    const mayReplace = (old?: ListedDocument) => !old || (old.date < date && mayChange(old))
    if ((keys && !keys.includes(key)) || !mayReplace(stored.get(key))) continue
    const document = await readDocument(store, from, key)
    // Removed while the others were copied.
    if (!document) continue
    const outcome = await addDocument(store, to, { ...document, addedBy: by }, mayReplace)
    if (outcome === 'nothing') break
    if (outcome === 'new') graphs.push(document.graph)
  }
  const { nodes, edges } = mergeGraphs(graphs)
  return { nodes: nodes.length, edges: edges.length, docs: graphs.length }
}

/** Replaces a document's analysis by a person's own text. Searches find that text too. */
export const reviseDocument = async (store: Store, owner: BaseOwner, document: StoredDocument, md: string) => {
  const originals = document.passages.filter(({ revised }) => !revised)
  const revisions = cutPassages(cleanText(md)).map(one => ({ ...one, words: '', revised: true }))
  const revisedDocument = { ...document, md, date: Date.now(), passages: [...originals, ...revisions] }
  return addDocument(store, owner, revisedDocument, stored => stored?.id === document.id)
}
