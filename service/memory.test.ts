import { expect, test } from 'vitest'
import { watchMemory } from './memory'

const MB = 1024 * 1024

test('strangers never crowd out accounts, and whoever holds most memory loses their requests first', () => {
  const { open } = watchMemory({ account: 10 * MB, accounts: 25 * MB, strangers: 10 * MB })
  const dropped: string[] = []
  const startRequest = (name: string, size: number, account?: string) => {
    const share = open(name.split(' ')[0]!, () => dropped.push(name))
    if (account) share.assignTo(account)
    share.hold(size * MB)
    return share
  }
  const ana = startRequest('office ana', 9, 'ana')
  startRequest('office bia', 9, 'bia')
  startRequest('home caio', 1)
  for (let i = 1; i <= 4; i++) startRequest(`crowd ${i}`, 2.5)
  expect(dropped).toEqual(['crowd 1'])

  // Colleagues at the same address have a limit each.
  startRequest('office ana again', 2, 'ana')
  expect(dropped.splice(0)).toEqual(['crowd 1', 'office ana'])
  ana.hold(100 * MB)
  startRequest('office davi', 9, 'davi').reset()
  startRequest('office davi again', 9, 'davi')
  expect(dropped).toEqual([])
  startRequest('office eva', 6, 'eva')
  expect(dropped).toEqual(['office davi again'])
})

test('strangers in a wide network lose their requests first if they hold most memory together', () => {
  const { open } = watchMemory({ account: MB, accounts: MB, strangers: 100 * MB })
  const dropped: string[] = []
  const startRequest = (address: string, size: number) => open(address, () => dropped.push(address)).hold(size * MB)
  startRequest('2001:db8:1:1::1', 2)
  startRequest('192.0.2.1', 2)
  for (let i = 0; i < 200; i++) startRequest(`2001:db8:7:${i.toString(16)}::1`, 1)
  expect(dropped.length).toBeGreaterThan(100)
  expect(dropped.every(address => address.startsWith('2001:db8:7:'))).toBe(true)
})
