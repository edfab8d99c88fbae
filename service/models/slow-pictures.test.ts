import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, test } from 'vitest'
import type { Expense } from '../access'
import type { Usage } from '../access/usage'
import { Refusal } from '../api/refusal'
import { openStore } from '../store'
import { openSlowPictures } from './slow-pictures'

const folder = mkdtempSync(join(tmpdir(), 'velmora-'))
const store = await openStore(folder)
afterAll(() => {
  store.close()
  rmSync(folder, { recursive: true, force: true })
})

const refunds: string[] = []
const usage = { correct: ({ uid }: { uid: string }) => void refunds.push(uid) } as unknown as Usage
const expense = (uid: string) => ({ usageKey: { uid, day: 1, api: 'image' } }) as Expense
const never = new Promise<never>(() => {})
const { signal } = new AbortController()

test('another copy of the service knows how a picture ended, and refunds once those of a copy that is gone', async () => {
  const [maker, asked] = [await openSlowPictures(store, usage), await openSlowPictures(store, usage)]
  const stateOf = async (task: string) => {
    const state = await asked.find(task, signal)
    return state && { ...state, ...('refused' in state && { refused: state.refused!.error }) }
  }
  const stopped = new Promise<never>((_, fail) =>
    maker.closing.addEventListener('abort', () => fail(new Error('aborted'))),
  )
  const ready = await maker.add(Promise.resolve({ imageUrl: '/pictures/1' }), expense('ready'))
  const refused = await maker.add(Promise.reject(new Refusal(400, 'Pedido recusado.')), expense('refused'))
  const crashed = await maker.add(never, expense('crashed'))
  const running = await maker.add(stopped, expense('running'))
  expect(await stateOf(ready)).toEqual({ status: 'SUCCEEDED', imageUrl: '/pictures/1' })
  expect(await stateOf(refused)).toEqual({ status: 'FAILED', refused: 'Pedido recusado.' })
  expect(await stateOf('unknown')).toBeNull()
  expect(await stateOf(running)).toEqual({ status: 'RUNNING' })

  // Whoever comes back after the picture's 24 hours gets a new one, not the address of one that is gone.
  await store.execute('update slow_pictures set alive_at = alive_at - 90000000 where task = ?', [ready])
  expect(await stateOf(ready)).toBeNull()

  await store.execute('update slow_pictures set alive_at = alive_at - 120000 where task = ?', [crashed])
  const [first, second] = await Promise.all([stateOf(crashed), stateOf(crashed)])
  expect([first, second]).toEqual(Array(2).fill({ status: 'FAILED', refused: expect.stringContaining('falhou') }))
  void maker.close()
  await expect.poll(() => stateOf(running)).toMatchObject({ status: 'FAILED' })
  expect(refunds.sort()).toEqual(['crashed', 'refused', 'running'])
})
