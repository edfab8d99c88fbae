import { expect, test } from 'vitest'
import type { OwnServer } from '../../common/mcp/servers'
import { merged } from './copy'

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
    'what a device has itself stays as it is',
    [server('a', { enabled: false, addedAt: 1 })],
    [server('a', { url: 'https://other.example', addedAt: 9 })],
    [server('a', { enabled: false, addedAt: 1 })],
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
])('%s', (_, here, there, both) => {
  expect(merged(here, there)).toEqual(both)
})
