import * as v from 'valibot'
import type { Store } from '../store'
import type { Owner } from './registry'

/** The AI chosen for a kind of work: a registry id and a model; an empty model is the API's standard one. */
const Choice = v.object({
  p: v.optional(v.pipe(v.string(), v.maxLength(60)), ''),
  m: v.optional(v.pipe(v.string(), v.maxLength(200)), ''),
})

/** Kinds of work that a choice can be made for; absent ones stay as they are. */
export const Choices = v.partial(
  v.object({ texto: Choice, codigo: Choice, analise: Choice, estrutura: Choice, concierge: Choice }),
)
export type Choices = v.InferOutput<typeof Choices>

export interface ChoiceBook {
  of(owner: Owner): Promise<Choices>
  save(owner: Owner, choices: Choices): Promise<void>
}

export const openChoices = async (store: Store): Promise<ChoiceBook> => {
  await store.execute(
    `create table if not exists model_choices (
      owner text not null, mode text not null, api text not null, model text not null, primary key (owner, mode)
    ) strict`,
  )
  return {
    async of(owner) {
      const { rows } = await store.execute({
        sql: `select mode, api as p, model as m from model_choices where owner = ?`,
        args: [owner],
      })
      return Object.fromEntries(rows.map(({ mode, p, m }) => [mode, { p, m }]))
    },
    async save(owner, choices) {
      await store.batch(
        Object.entries(choices).map(([mode, { p, m }]) =>
          p
            ? { sql: 'insert or replace into model_choices values (?, ?, ?, ?)', args: [owner, mode, p, m] }
            : { sql: 'delete from model_choices where owner = ? and mode = ?', args: [owner, mode] },
        ),
        'write',
      )
    },
  }
}
