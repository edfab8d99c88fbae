import { expect, test } from 'vitest'
import { openAttempts } from './attempts'

const minute = 60_000

/** How many of `count` tries get through, each from the address that `from` gives. */
const allowed = (attempts: ReturnType<typeof openAttempts>, count: number, from: (i: number) => string) =>
  Array.from({ length: count }, (_, i) => attempts.countSignIn('ana@example.com', { address: from(i) })).filter(Boolean)
    .length

test('many guessers together are held to few tries, while the owner gets in from a known place', () => {
  let time = 0
  const attempts = openAttempts(() => time)
  attempts.countSignIn('ana@example.com', { address: '192.0.2.1' })
  attempts.signedIn({ uid: 'ana', email: 'ana@example.com' }, { address: '192.0.2.1' })

  expect(allowed(attempts, 5000, i => `10.0.${i >> 8}.${i & 255}`)).toBe(50)
  expect(attempts.countSignIn('ana@example.com', { address: '192.0.2.2' })).toBe(false)
  expect(attempts.countSignIn('ana@example.com', { address: '192.0.2.1' })).toBe(true)
  expect(attempts.countSignIn('bia@example.com', { address: '10.0.0.1' })).toBe(true)

  time += minute
  expect(attempts.countSignIn('ana@example.com', { address: '192.0.2.2' })).toBe(true)
})

test('guesses from all over a wide network stop that network, but neither its neighbours nor known devices', () => {
  const attempts = openAttempts(() => 0)
  const tries = Array.from({ length: 10_000 }, (_, i) =>
    attempts.countSignIn(`user${i}@example.com`, { address: `2001:db8:7:${i.toString(16)}::1` }),
  )
  expect(tries.filter(Boolean)).toHaveLength(1600)
  const allows = (address: string, device?: string) => attempts.countSignIn('ana@example.com', { address, device })
  expect(allows('2001:db8:7:ffff::1')).toBe(false)
  expect(allows('2001:db8:7:ffff::1', 'hers')).toBe(true)
  expect(allows('2001:db8:8:1::1')).toBe(true)
})

test('somebody who guesses from one address all day never uses up the tries of the account', () => {
  let time = 0
  const attempts = openAttempts(() => time)
  let guesses = 0
  for (; time < 24 * 60 * minute; time += 10_000) guesses += allowed(attempts, 1, () => '203.0.113.9')
  expect(guesses).toBeLessThan(1500)
  expect(attempts.countSignIn('ana@example.com', { address: '192.0.2.2' })).toBe(true)
})

test('an address that tries many accounts is stopped; right passwords cost it nothing', () => {
  const attempts = openAttempts(() => 0)
  for (let i = 0; i < 500; i++) {
    expect(attempts.countSignIn(`worker${i}@example.com`, { address: '192.0.2.1' })).toBe(true)
    attempts.signedIn({ uid: `${i}`, email: `worker${i}@example.com` }, { address: '192.0.2.1' })
  }
  const sprayed = Array.from({ length: 500 }, (_, i) =>
    attempts.countSignIn(`user${i}@example.com`, { address: '192.0.2.1' }),
  )
  expect(sprayed.filter(Boolean)).toHaveLength(100)
})

test('any number of invited people can sign up from one address, but only a few strangers', () => {
  const attempts = openAttempts(
    () => 0,
    uid => uid.startsWith('invited'),
  )
  const signUps = (kind: string) =>
    Array.from({ length: 1000 }, (_, i) => {
      const isAllowed = attempts.countSignUp('192.0.2.1')
      if (isAllowed) attempts.signedUp(`${kind} ${i}`, '192.0.2.1')
      return isAllowed
    }).filter(Boolean).length
  expect([signUps('invited'), signUps('stranger'), signUps('invited')]).toEqual([1000, 100, 0])
  expect(allowed(attempts, 1, () => '192.0.2.1')).toBe(1)
})

test.each([
  ['2001:db8:1:2::1', '2001:db8:1:2:ffff:1:2:3', true],
  ['2001:db8::1', '2001:db8:0:0:5::', true],
  ['2001:db8:1:2::1', '2001:db8:1:3::1', false],
  ['::ffff:192.0.2.1', '192.0.2.1', true],
  ['::ffff:192.0.2.1', '::ffff:192.0.2.2', false],
])('%s and %s count as one: %s', (one, other, same) => {
  const attempts = openAttempts(() => 0)
  expect(allowed(attempts, 10, () => one)).toBe(10)
  expect(attempts.countSignIn('ana@example.com', { address: other })).toBe(!same)
})

test('all devices of one account count as one in the queue', () => {
  const attempts = openAttempts(Date.now)
  const [phone, desk] = ['phone', 'desk'].map(device =>
    attempts.queuedCaller('ana@example.com', { address: '1.1.1.1', device }),
  )
  expect(phone).toEqual(desk)
})
