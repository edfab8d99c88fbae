import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { afterAll, expect, test } from 'vitest'
import { type OutsideRequest, openOutsideFetch, reachOf, readText } from './outside-fetch'

test.each([
  ['8.8.8.8', 'public'],
  ['172.32.0.1', 'public'],
  ['2606:4700::1111', 'public'],
  ['127.0.0.1', 'private'],
  ['10.1.2.3', 'private'],
  ['172.31.255.255', 'private'],
  ['192.168.0.20', 'private'],
  ['100.100.1.1', 'private'],
  ['::1', 'private'],
  ['fd00::1', 'private'],
  ['::ffff:10.0.0.1', 'private'],
  ['0.0.0.0', 'nobody'],
  ['169.254.169.254', 'nobody'],
  ['::ffff:169.254.169.254', 'nobody'],
  ['fe80::1', 'nobody'],
  ['::', 'nobody'],
  ['224.0.0.1', 'nobody'],
  ['255.255.255.255', 'nobody'],
  ['2002:7f00:1::', 'nobody'],
  ['64:ff9b::7f00:1', 'nobody'],
])('the address %s counts as %s', (address, reach) => expect(reachOf(address)).toBe(reach))

test('requests reach this machine only where private addresses are allowed, however its address is written', async () => {
  let reached = 0
  const server = createServer((_, response) => {
    reached++
    response.end('{}')
  })
  await new Promise<void>(done => server.listen(0, '127.0.0.1', done))
  const { port } = server.address() as AddressInfo
  const strict = openOutsideFetch(false)
  const open = openOutsideFetch(true)
  afterAll(() => {
    strict.close()
    open.close()
    server.close()
  })
  const get = { method: 'GET', silenceTimeoutMs: 1000 } as const
  const addresses = ['127.0.0.1', 'localhost', '2130706433', '0x7f.1', '[::ffff:127.0.0.1]'].map(
    host => `http://${host}:${port}/`,
  )
  for (const address of addresses) (await open(address, get)).resume()
  expect(reached).toBe(addresses.length)
  for (const address of addresses) await expect(strict(address, get), address).rejects.toThrow('rede interna')
  expect(reached).toBe(addresses.length)
})

test('a response that never ends is given up', async () => {
  const server = createServer((_, response) => {
    const drip = setInterval(() => response.write(' '), 10)
    response.once('close', () => clearInterval(drip))
  })
  await new Promise<void>(done => server.listen(0, '127.0.0.1', done))
  const outside = openOutsideFetch(true)
  afterAll(() => {
    outside.close()
    server.close()
  })
  const { port } = server.address() as AddressInfo
  const answer = await outside(`http://127.0.0.1:${port}/`, { method: 'GET', silenceTimeoutMs: 5000, timeoutMs: 200 })
  await expect(readText(answer)).rejects.toThrow('demorou demais')
})

test('a request whose connection breaks is sent once more at most, and a POST that may not repeat never', async () => {
  let received = 0
  const server = createServer((request, response) => {
    received++
    if (request.url === '/') response.end()
    else request.socket.destroy()
  })
  await new Promise<void>(done => server.listen(0, '127.0.0.1', done))
  const outside = openOutsideFetch(true)
  afterAll(() => {
    outside.close()
    server.close()
  })
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`
  const timesSent = async (request: OutsideRequest) => {
    // Leaves several connections open.
    await Promise.all([1, 2, 3].map(async () => readText(await outside(url, { method: 'GET' }))))
    received = 0
    await expect(outside(`${url}breaks`, request)).rejects.toThrow('ECONNRESET')
    return received
  }
  expect(await timesSent({ method: 'GET' })).toBe(2)
  expect(await timesSent({ method: 'POST', body: '{}', mayRepeat: true })).toBe(2)
  expect(await timesSent({ method: 'POST', body: '{}' })).toBe(1)
})
