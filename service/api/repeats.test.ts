import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { closeStore, openStore } from '../store'
import { openRepeats } from './repeats'

test('a request that arrives several times is done once, whichever copies of the service get it', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'velmora-'))
  const store = await openStore(folder)
  const [one, other] = [await openRepeats(store), await openRepeats(store)]
  let times = 0
  const work = async () => ++times
  expect(await Promise.all([one('a', work), one('a', work)])).toEqual([1, 1])
  await expect(other('a', work)).rejects.toMatchObject({ status: 504 })
  expect(await other('b', work)).toBe(2)
  await closeStore(store)
  rmSync(folder, { recursive: true })
})
