import { expect, test, vi } from 'vitest'
import { state } from '../kernel/state'
import { wholeThread } from '../threads/thread'
import type { ModelRequest } from './request'
import { withPictures } from './vision'

vi.mock('../kernel/toast', () => ({ coopToast() {} }))

test('a model is told which pictures it doesn’t get', async () => {
  const request = { thread: wholeThread({ id: 1, kind: 'sync' }), provider: 'cego' } as ModelRequest
  state.pictureAddresses = new Map<string, Promise<string | null>>([
    ['here', Promise.resolve('data:image/png;base64,AA==')],
    ['elsewhere', Promise.resolve(null)],
  ])
  const history = ['here', 'elsewhere'].map(key => ({ role: 'user' as const, content: 'Que cor?', imageRefs: [key] }))
  const asked = async (vision: boolean) => {
    const provider = { id: 'a', provider: 'a', name: 'A', model: 'um', models: ['um'], vision }
    state.localSettings.providers = [provider as (typeof state.localSettings.providers)[0]]
    return (await withPictures(request, history)).messages.map(({ content }) => content)
  }
  const isTold = expect.stringMatching(/^Que cor\?\n\n\[Você não vê/)
  const picture = { type: 'image_url', image_url: { url: 'data:image/png;base64,AA==' } }
  expect(await asked(true)).toEqual([[{ type: 'text', text: 'Que cor?' }, picture], isTold])
  // Without any picture on this device, the request still goes to the model with vision.
  expect((await withPictures(request, [history[1]])).request.provider).toBe('a')
  expect(await asked(false)).toEqual([isTold, isTold])
  // Of many pictures, only the last ones are sent.
  for (let at = 0; at < 10; at++) history.push({ ...history[0], imageRefs: [`${at}`] })
  for (const { imageRefs } of history.slice(2))
    state.pictureAddresses.set(imageRefs[0], state.pictureAddresses.get('here')!)
  expect((await asked(true)).slice(0, 3)).toEqual([isTold, isTold, [{ type: 'text', text: 'Que cor?' }, picture]])
})
