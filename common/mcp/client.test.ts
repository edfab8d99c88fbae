import { expect, test } from 'vitest'
import { startToolServer } from '../../journeys/tool-server'
import { newMcpClient } from './client'

const client = () => newMcpClient({ fetch, name: 'Velmora-Web', version: '1.0.0' }, { list: 3000, call: 3000 })

test('a server lists its tools and runs them, also after it forgot the session', async () => {
  const server = await startToolServer()
  const mcp = client()
  const [somar] = await mcp.tools(server)
  expect(somar).toMatchObject({ name: 'somar', inputSchema: { properties: { a: { type: 'number' } } } })
  expect(await mcp.call(server, somar, { a: 2, b: 3 })).toBe('5')
  server.forgetSessions()
  expect(await mcp.call(server, somar, { a: 4, b: 3 })).toBe('7')
  expect(server.asked.filter(({ method }) => method === 'initialize')).toHaveLength(2)
})
