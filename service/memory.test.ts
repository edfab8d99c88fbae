import { expect, test } from 'vitest'
import { watchMemory } from './memory'

const MB = 1024 * 1024

test('strangers never crowd out accounts, and whoever holds most memory loses their requests first', () => {
  const { open } = watchMemory({ account: 10 * MB, accounts: 25 * MB, strangers: 10 * MB })
  const dropped: string[] = []
  const come = (name: string, size: number, account?: string) => {
    const share = open(name.split(' ')[0]!, () => dropped.push(name))
    if (account) share.assignTo(account)
    share.hold(size * MB)
    return share
  }
  const ana = come('office ana', 9, 'ana')
  come('office bia', 9, 'bia')
  come('home caio', 1)
  for (let i = 1; i <= 4; i++) come(`crowd ${i}`, 2.5)
  expect(dropped).toEqual(['crowd 1'])

  // Colleagues at the same address have a limit each.
  come('office ana again', 2, 'ana')
  expect(dropped.splice(0)).toEqual(['crowd 1', 'office ana'])
  ana.hold(100 * MB)
  come('office davi', 9, 'davi').reset()
  come('office davi again', 9, 'davi')
  expect(dropped).toEqual([])
  come('office eva', 6, 'eva')
  expect(dropped).toEqual(['office davi again'])
})

test('a wide network of strangers counts as one for what its addresses hold together', () => {
  const { open } = watchMemory({ account: MB, accounts: MB, strangers: 100 * MB })
  const dropped: string[] = []
  const come = (address: string, size: number) => open(address, () => dropped.push(address)).hold(size * MB)
  come('2001:db8:1:1::1', 2)
  come('192.0.2.1', 2)
  for (let i = 0; i < 200; i++) come(`2001:db8:7:${i.toString(16)}::1`, 1)
  expect(dropped.length).toBeGreaterThan(100)
  expect(dropped.every(address => address.startsWith('2001:db8:7:'))).toBe(true)
})
