import { beforeEach, expect, test, vi } from 'vitest'
import { delay } from '../../common/delay'
import type { PictureRequest } from '../../common/pictures'
import type { ModelRequest } from '../chat/request'
import { generateImage } from './generate'

/**
 * The status that each request gets: with "lost", there is no response, and with "refused", the API doesn't know the task. With
 * "held", the service waits in vain for the picture.
 */
let answers: string[] = []
const HELD_MS = 8000
let asked: string[] = []
vi.mock('../chat/client', () => ({
  async askCloud({ path }: { path: string }) {
    asked.push(path)
    if (path === '/image') return Response.json({ task_id: 'tarefa', provider: 'wan' })
    const status = answers.shift() ?? 'RUNNING'
    if (status === 'held') await delay(HELD_MS)
    if (status === 'lost') throw new Error('Falha de conexão.')
    if (status === 'refused') throw Object.assign(new Error('A API recusou o pedido.'), { status: 424 })
    return Response.json({ status, imageUrl: status === 'SUCCEEDED' ? '/pictures/1' : undefined })
  },
}))

beforeEach(() => {
  vi.useFakeTimers()
  asked = []
})

const make = async (wanted: PictureRequest) => {
  const options = { signal: new AbortController().signal, began() {} }
  const made = generateImage(wanted, {} as ModelRequest, options).catch((error: Error) => error.message)
  await vi.runAllTimersAsync()
  return made
}
const wanted = (): PictureRequest => ({ prompt: 'Um gato', size: '1280*1280', provider: '', model: '' })

test.each<[string[], string | RegExp, number]>([
  [['RUNNING', 'lost', 'SUCCEEDED'], '/pictures/1', 3],
  [['RUNNING', 'FAILED'], /falhou/, 2],
  [[], /demorando/, 24],
])('with the answers %j, the picture ends as %s after %i status requests', async (statuses, end, polls) => {
  answers = statuses
  expect(await make(wanted())).toMatch(end)
  expect(asked).toHaveLength(1 + polls)
})

test('a picture is shown as soon as the service has it', async () => {
  answers = ['held', 'held', 'SUCCEEDED']
  const begunAt = Date.now()
  expect(await make(wanted())).toBe('/pictures/1')
  expect(Date.now() - begunAt).toBe(2 * HELD_MS)
})

test.each<[string, string[], string[], string[]]>([
  ['continues with the picture that was begun', [], ['SUCCEEDED'], ['/image-status']],
  ['does so after a lost connection', Array(24).fill('lost'), ['SUCCEEDED'], ['/image-status']],
  ['begins anew if the API has lost it', [], ['FAILED', 'SUCCEEDED'], ['/image-status', '/image', '/image-status']],
  ['begins anew if the API knows nothing of it', Array(24).fill('refused'), ['SUCCEEDED'], ['/image', '/image-status']],
])('a second try %s', async (_, first, second, requests) => {
  const slow = wanted()
  answers = first
  await make(slow)
  answers = second
  asked = []
  expect(await make(slow)).toBe('/pictures/1')
  expect(asked).toEqual(requests)
})
