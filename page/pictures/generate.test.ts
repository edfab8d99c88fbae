import { beforeEach, expect, test, vi } from 'vitest'
import type { PictureRequest } from '../../common/pictures'
import type { ModelRequest } from '../chat/request'
import { generateImage } from './generate'

/** The status that each request gets. With "lost", the request fails. */
let answers: string[] = []
let asked: string[] = []
vi.mock('../chat/client', () => ({
  async askCloud({ path }: { path: string }) {
    asked.push(path)
    if (path === '/image') return Response.json({ task_id: 'tarefa', provider: 'wan' })
    const status = answers.shift() ?? 'RUNNING'
    if (status === 'lost') throw new Error('Falha de conexão.')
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

test('a second try continues with the picture that was begun', async () => {
  const slow = wanted()
  answers = []
  await make(slow)
  answers = ['SUCCEEDED']
  asked = []
  expect(await make(slow)).toBe('/pictures/1')
  expect(asked).toEqual(['/image-status'])
})
