import { connect } from 'node:net'
import { text } from 'node:stream/consumers'
import { expect, test } from 'vitest'
import { openGate } from './gate'

test('the device token is only sent to the service, whatever path is requested', async () => {
  const paths: string[] = []
  const post = async (path: string) => {
    paths.push(path)
    throw new Error('Ninguém.')
  }
  const gate = await openGate(
    { isLocal: false, post },
    async () => ({}),
    () => {},
  )
  const ask = async (address: string) => {
    const line = connect(Number(new URL(gate.address).port), '127.0.0.1')
    line.write(
      `POST ${address} HTTP/1.1\r\nHost: a\r\nConnection: close\r\nAuthorization: Bearer ${gate.env.VELMORA_KEY}\r\nContent-Length: 0\r\n\r\n`,
    )
    return (await text(line)).split(' ')[1]
  }
  // Appended to "https://velmora.co", the first path would turn the host into "velmora.com".
  expect([await ask('m://x/'), await ask('/v1/chat/completions')]).toEqual(['404', '502'])
  expect(paths).toEqual(['/v1/chat/completions'])
  gate.close()
})
