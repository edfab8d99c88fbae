import * as v from 'valibot'
import { allPages, Id, listOf, listsOfBoard, Named, splitId, Text, type Tool } from '../tool'

const Options = v.nullish(v.object({ options: listOf(Named) }))
const Property = v.object({ type: v.string(), status: Options, select: Options })
const Source = v.object({
  id: Id,
  title: listOf(v.object({ plain_text: Text })),
  properties: v.record(v.string(), Property),
})
type Source = v.InferOutput<typeof Source>
const Person = v.object({ id: Id, type: Text, name: Text, person: v.nullish(v.object({ email: Text })) })
const Me = v.object({
  id: Id,
  name: Text,
  bot: v.nullish(v.object({ owner: v.nullish(v.object({ user: v.nullish(Person) })) })),
})
const pageOf = <S extends v.GenericSchema>(entry: S) =>
  v.object({ results: listOf(entry), next_cursor: v.nullish(v.string()) })

const personOf = ({ id, name, person }: Pick<v.InferOutput<typeof Person>, 'id' | 'name' | 'person'>) => ({
  id,
  fullName: name,
  username: person?.email ?? '',
})

/** The property for the state of an entry: the one of type "status", or else the first "select". */
const stateOf = ({ properties }: Source) => {
  const entries = Object.entries(properties)
  const [name, property] =
    entries.find(([, { type }]) => type === 'status') ?? entries.find(([, { type }]) => type === 'select') ?? []
  const options = property && (property.status ?? property.select)?.options
  return name !== undefined && property && options ? { name, type: property.type, options } : null
}

/** Its boards are the databases that were shared with the integration, and their lists are the states of an entry. */
export const notion: Tool = {
  name: 'Notion',
  base: () => 'https://api.notion.com/v1',
  headers: ({ token }) => ({ Authorization: `Bearer ${token}`, 'Notion-Version': '2026-03-11' }),
  async me(ask) {
    const me = await ask('/users/me', Me)
    return personOf(me.bot?.owner?.user ?? { ...me, person: undefined })
  },
  async boards(ask) {
    const sources = await allPages<Source, string>(async start_cursor => {
      const filter = { property: 'object', value: 'data_source' }
      const found = await ask('/search', pageOf(Source), { body: { filter, page_size: 100, start_cursor } })
      return { entries: found.results, next: found.next_cursor }
    })
    return sources.map(source => {
      const name = source.title.map(({ plain_text }) => plain_text).join('') || '—'
      const lists = listsOfBoard(source.id, stateOf(source)?.options ?? [])
      return { id: source.id, name, lists: lists.length ? lists : [{ id: source.id, name }] }
    })
  },
  async members(ask) {
    const people = await allPages<v.InferOutput<typeof Person>, string>(async start_cursor => {
      const found = await ask('/users', pageOf(Person), { query: { page_size: 100, start_cursor } })
      return { entries: found.results, next: found.next_cursor }
    })
    return people.filter(({ type }) => type === 'person').map(personOf)
  },
  async create(ask, { listId, title, desc, memberIds, due }) {
    const [id, option] = splitId(listId)
    const source = await ask(`/data_sources/${encodeURIComponent(id)}`, Source)
    const nameOf = (type: string) => Object.entries(source.properties).find(([, one]) => one.type === type)?.[0]
    const state = stateOf(source)
    const chosen = state?.options.find(one => one.id === option)
    const [people, date] = [nameOf('people'), nameOf('date')]
    const properties = {
      [nameOf('title') ?? 'title']: { title: [{ text: { content: title } }] },
      ...(state && chosen && { [state.name]: { [state.type]: { name: chosen.name } } }),
      ...(people && memberIds.length && { [people]: { people: memberIds.map(id => ({ id })) } }),
      ...(date && due && { [date]: { date: { start: due } } }),
    }
    const body = { parent: { type: 'data_source_id', data_source_id: id }, properties, markdown: desc || undefined }
    return (await ask('/pages', v.object({ url: v.string() }), { body, isCreation: true })).url
  },
}
