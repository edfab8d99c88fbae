import { expect, test } from 'vitest'
import type { ModelProvider } from '../../common/models'
import { compareLists } from './model-list'

test('a list of tens of thousands that changes as a whole holds nobody up', () => {
  const list = (name: string) => Array.from({ length: 50_000 }, (_, at) => `${name}-${at}`)
  const record = { models: list('a'), listed: list('a'), defaultModel: 'a-0' } as unknown as ModelProvider
  const { models, modelUpdate } = compareLists(record, list('b'), 1)
  expect([models.length, modelUpdate!.added.length, modelUpdate!.removed.length]).toEqual([50_000, 50_000, 50_000])
})
