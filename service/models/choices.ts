import type { AiModeChoice, Choices, ModelProvider } from '../../common/models'
import type { Store } from '../store'
import type { Owner } from './registry'

/** The chosen model, if this API is the chosen one and still has it, or else the API's default. */
export const chosenModel = ({ id, models, defaultModel }: ModelProvider, choice?: AiModeChoice) =>
  choice?.p === id && models.includes(choice.m) ? choice.m : defaultModel || models[0]

export const openChoices = async (store: Store) => {
  await store.makeTables({
    model_choices:
      'owner text not null, mode text not null, api text not null, model text not null, primary key (owner, mode)',
  })
  return {
    async of(owner: Owner): Promise<Choices> {
      const { rows } = await store.execute(`select mode, api as p, model as m from model_choices where owner = ?`, [
        owner,
      ])
      return Object.fromEntries(rows.map(({ mode, p, m }) => [mode, { p, m }]))
    },
    async save(owner: Owner, choices: Choices) {
      await store.batch(
        Object.entries(choices).map(([mode, { p, m }]) =>
          p
            ? ['insert or replace into model_choices values (?, ?, ?, ?)', [owner, mode, p, m]]
            : ['delete from model_choices where owner = ? and mode = ?', [owner, mode]],
        ),
        'write',
      )
    },
  }
}
