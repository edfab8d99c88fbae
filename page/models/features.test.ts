import { beforeEach, expect, test, vi } from 'vitest'
import { currentIdentity } from '../account/firebase'
import type { User } from '../account/user'
import { state } from '../kernel/state'
import '../threads/thread'
import { invalidateUserFeatures, loadUserFeatures, userFeaturesSessionChanged } from './features'

vi.mock('../kernel/toast', () => ({ coopToast: vi.fn() }))
vi.mock('../account/settings', () => ({ edition: { backend: 'http://service' } }))
vi.mock('../account/firebase', () => ({
  reconnectLive() {},
  fbAuthAvailable: () => true,
  currentIdentity: vi.fn(),
  getAuthHeader: async () => ({ Authorization: 'Bearer token' }),
  initFirebase: async () => null,
}))

/** The requests that wait for an answer, the oldest first. */
let asked: { route: string; signal: AbortSignal; answer: (body: unknown) => void }[] = []

const signIn = (userId: string) => {
  state.currentUser = { userId } as User
  vi.mocked(currentIdentity).mockReturnValue({ uid: userId } as ReturnType<typeof currentIdentity>)
  userFeaturesSessionChanged(state.currentUser)
}

beforeEach(() => {
  const page = { hidden: false, addEventListener() {} }
  vi.stubGlobal('document', page)
  vi.stubGlobal('window', globalThis)
  vi.stubGlobal('addEventListener', () => {})
  vi.stubGlobal('requestAnimationFrame', () => {})
  vi.stubGlobal(
    'fetch',
    (url: string, { signal }: { signal: AbortSignal }) =>
      new Promise((done, fail) => {
        signal.onabort = () => fail(signal.reason)
        asked.push({ route: url.replace('http://service', ''), signal, answer: body => done(Response.json(body)) })
      }),
  )
  asked = []
  userFeaturesSessionChanged()
  signIn('ana')
})

const next = async (route: string) => {
  await expect.poll(() => asked[0]?.route).toBe(route)
  return asked.shift()!
}
const features = (...ids: string[]) => ({
  features: { busca: false },
  promptExtra: 'extra',
  llmProviders: ids.map(id => ({ id, models: [`${id}-1`, `${id}-2`] })),
})
const offered = () => state.localSettings.providers.map(one => one.provider)

test('simultaneous calls share one request, and the model that the account prefers for text is selected', async () => {
  const both = [loadUserFeatures(), loadUserFeatures()]
  ;(await next('/me/features')).answer(features('a', 'b'))
  ;(await next('/me/aimodos-get')).answer({ user: { texto: { p: 'b', m: 'b-2' } } })
  const [one, other] = await Promise.all(both)
  expect(one).toBe(other)
  expect(offered()).toEqual(['a', 'b', 'local'])
  expect([state.currentProviderId, state.currentModelId]).toEqual(['prov_b', 'b-2'])
  expect(state.userFeatures).toEqual({ busca: false })
  expect(await loadUserFeatures()).toBe(one)
  expect(asked).toEqual([])

  // The person's own selection stays, whatever later responses prefer.
  state.currentProviderId = 'prov_a'
  const again = invalidateUserFeatures()
  ;(await next('/me/features')).answer(features('a', 'b'))
  ;(await next('/me/aimodos-get')).answer({ user: { texto: { p: 'b', m: '' } } })
  await again
  expect(state.currentProviderId).toBe('prov_a')
})

test.each<[string, () => unknown]>([
  ['after a sign-out', () => userFeaturesSessionChanged()],
  ['after the sign-in of another account', () => signIn('bruno')],
])('an answer that comes %s is dropped', async (_, change) => {
  const load = loadUserFeatures()
  const request = await next('/me/features')
  change()
  request.answer(features('a'))
  expect(await load).toBeNull()
  expect(request.signal.aborted).toBe(true)
  expect(offered()).toEqual(['local'])
  expect(state.providersRegistroCarregado).toBe(false)
})

test('a response from before a change of the registry is replaced by a new one', async () => {
  void loadUserFeatures()
  const old = await next('/me/features')
  const fresh = invalidateUserFeatures()
  old.answer(features('old'))
  ;(await next('/me/aimodos-get')).answer({ user: { texto: { p: 'old', m: '' } } })
  ;(await next('/me/features')).answer(features('new'))
  ;(await next('/me/aimodos-get')).answer([])
  await fresh
  expect(offered()).toEqual(['new', 'local'])
  expect(state.aiModosRaw).toEqual({})
})

test('while the account has no API, a new one is found within seconds', async () => {
  vi.useFakeTimers({ toFake: ['Date'] })
  const load = async (...ids: string[]) => {
    const answer = loadUserFeatures()
    ;(await next('/me/features')).answer(features(...ids))
    ;(await next('/me/aimodos-get')).answer({})
    await answer
  }
  await load()
  vi.advanceTimersByTime(20_000)
  await load('a')
  expect(offered()).toEqual(['a', 'local'])
  vi.advanceTimersByTime(20_000)
  await loadUserFeatures()
  expect(asked).toEqual([])
  vi.useRealTimers()
})

test('after an unusable first response, the next call sends a new request at once', async () => {
  const lost = loadUserFeatures()
  ;(await next('/me/features')).answer(null)
  ;(await next('/me/aimodos-get')).answer({})
  expect(await lost).toBeNull()
  const answer = loadUserFeatures()
  ;(await next('/me/features')).answer(features('a'))
  ;(await next('/me/aimodos-get')).answer({})
  expect(await answer).toMatchObject(features('a'))
})

test('an invalid response leaves the last valid one in use, also after a saved profile, and is soon retried', async () => {
  vi.useFakeTimers({ toFake: ['Date'] })
  const load = loadUserFeatures()
  const first = await next('/me/features')
  state.currentUser = { ...state.currentUser! }
  first.answer(features('a'))
  ;(await next('/me/aimodos-get')).answer({})
  const good = await load
  const again = invalidateUserFeatures()
  ;(await next('/me/features')).answer({ features: [], llmProviders: [] })
  ;(await next('/me/aimodos-get')).answer({})
  expect(await again).toBe(good)
  expect(offered()).toEqual(['a', 'local'])
  vi.advanceTimersByTime(20_000)
  void loadUserFeatures()
  await next('/me/features')
  vi.useRealTimers()
})
