import { Server } from '@modelcontextprotocol/sdk/server/index.js'
import { CallToolRequestSchema, EmptyResultSchema, type JSONRPCMessage } from '@modelcontextprotocol/sdk/types.js'
import { expect, test, vi } from 'vitest'
import { McpFailure } from './failure'
import { greet, newTalk, type Transport } from './talk'

const us = { name: 'Velmora', version: '1' }

/** A real server at the other end of a way that is neither an address nor a program. */
const linked = async () => {
  const server = new Server({ name: 'exemplo', version: '1' }, { capabilities: { tools: { listChanged: true } } })
  let reach = (_: JSONRPCMessage) => {}
  const transport: Transport = {
    send: async message => void setTimeout(() => reach({ jsonrpc: '2.0', ...message } as JSONRPCMessage)),
  }
  await server.connect({
    start: async () => {},
    close: async () => {},
    send: async message => transport.hear!(message),
    set onmessage(hear: typeof reach) {
      reach = hear
    },
  })
  const changed = vi.fn()
  const talk = newTalk(transport, us, changed)
  await greet(talk, us, 1000)
  return { server, transport, talk, changed }
}

test('a server may ask too, and tells of new tools', async () => {
  const { server, changed } = await linked()
  expect(await server.ping()).toEqual({})
  await expect(server.request({ method: 'x/roots' } as never, EmptyResultSchema)).rejects.toThrow('não suportado')
  await server.sendToolListChanged()
  expect(changed).toHaveBeenCalledOnce()
})

test('a server hears that a call was stopped, and a lost way ends the other calls', async () => {
  const { server, transport, talk } = await linked()
  const working: AbortSignal[] = []
  server.setRequestHandler(CallToolRequestSchema, (_, { signal }) => {
    working.push(signal)
    return new Promise(() => {})
  })
  const stop = new AbortController()
  const params = { name: 'esperar' }
  const stopped = talk.ask('tools/call', { params, patience: 5000, signal: stop.signal })
  const other = talk.ask('tools/call', { params, patience: 5000 })
  await vi.waitFor(() => expect(working).toHaveLength(2))
  stop.abort('chega')
  await expect(stopped).rejects.toBe('chega')
  await vi.waitFor(() => expect(working.map(({ aborted }) => aborted)).toEqual([true, false]))
  transport.lose!(new McpFailure('unreachable'))
  await expect(other).rejects.toThrow('não foi possível falar com o servidor')
})
