import { expect, test } from 'vitest'
import { mergeServers, syncServers } from './merging'
import type { OwnServer } from './servers'
import type { Key } from './store'

const server = (nome: string, more: Partial<OwnServer> = {}): OwnServer => ({
  nome,
  url: `https://${nome}.example`,
  descricao: '',
  enabled: true,
  ...more,
})

test.each<[string, OwnServer[], OwnServer[], OwnServer[]]>([
  [
    'both lists come together in the account’s order',
    [server('a'), server('b')],
    [server('c'), server('b')],
    [server('c'), server('b'), server('a')],
  ],
  [
    'what a device has switched off stays off',
    [server('a', { enabled: false, addedAt: 1 })],
    [server('a', { addedAt: 1 })],
    [server('a', { enabled: false, addedAt: 1 })],
  ],
  [
    'an address that was set right on another device holds here',
    [server('a', { addedAt: 1 })],
    [server('a', { url: 'https://right.example', addedAt: 2 })],
    [server('a', { url: 'https://right.example', addedAt: 2 })],
  ],
  [
    'a removal on another device holds here',
    [server('a', { addedAt: 1 })],
    [server('a', { addedAt: 1, removedAt: 2 })],
    [server('a', { addedAt: 1, removedAt: 2 })],
  ],
  [
    'a removal here holds against another device that still has it',
    [server('a', { addedAt: 1, removedAt: 2 })],
    [server('a', { addedAt: 1 })],
    [server('a', { addedAt: 1, removedAt: 2 })],
  ],
  [
    'what was added again after its removal is there',
    [server('a', { addedAt: 3 })],
    [server('a', { addedAt: 1, removedAt: 2 })],
    [server('a', { addedAt: 3 })],
  ],
])('merges lists of tool servers: %s', (_, here, there, both) => {
  expect(mergeServers(here, there)).toEqual(both)
})

test.each<[string, Key | undefined, string | undefined, string | undefined, string | undefined]>([
  ['has none takes that of the account', undefined, 'theirs', 'theirs', 'theirs'],
  ['signed in itself keeps its key, and lends it', { access: 'own' }, 'theirs', 'own', 'own'],
  ['was lent a key follows those who renew it', { access: 'lent', isLent: true }, 'renewed', 'renewed', 'renewed'],
  ['was away for long lends no key that is over', { access: 'own', until: 1 }, 'theirs', 'own', 'theirs'],
  ['is let in no more takes a newer key', { access: 'own', refused: true }, 'theirs', 'theirs', 'theirs'],
  ['is let in no more lends nothing', { access: 'own', refused: true }, undefined, 'own', undefined],
])('keys to tool servers: a device that %s', (_, key, token, here, there) => {
  const a = server('a')
  const kept = { servers: [a], keys: key ? { [a.url]: key } : {}, clients: {}, logins: {} }
  const [copy] = syncServers(kept, [{ ...a, token }])
  expect([kept.keys[a.url]?.access, copy.token]).toEqual([here, there])
  expect(kept.servers).toEqual([a])
})
