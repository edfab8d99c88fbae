import { afterEach, expect, test, vi } from 'vitest'
import { requestFor } from '../chat/request'
import { state } from '../kernel/state'
import { pageName, sizeText, whyNotTaken } from './files'
import { mapOf } from './map'
import { upload } from './upload'

vi.mock('../account/settings', () => ({ settings: {}, edition: { backend: 'http://servico' } }))
Object.assign(state, { userFeatures: {}, featuresEpoch: 1, LOCAL_LLM_URL: '' })

afterEach(() => {
  vi.unstubAllGlobals()
  vi.useRealTimers()
})

/** Uploads a document to a service that responds with these pieces, and then ends, falls silent or breaks off. */
const send = (pieces: string[], then: 'ends' | 'hangs' | 'breaks' = 'ends', type = 'application/x-ndjson') => {
  vi.stubGlobal('fetch', async (_: string, { signal }: RequestInit) => {
    const body = new ReadableStream({
      start(controller) {
        signal!.addEventListener('abort', () => controller.error(signal!.reason))
        for (const piece of pieces) controller.enqueue(new TextEncoder().encode(piece))
        if (then === 'ends') controller.close()
      },
      pull(controller) {
        if (then === 'breaks') controller.error(new TypeError('network error'))
      },
    })
    return new Response(body, { headers: { 'Content-Type': type } })
  })
  const onProgress = vi.fn()
  const body = { scope: 'thread' as const, threadId: 1, filename: 'a.md', content: '' }
  return { onProgress, result: upload(body, requestFor(null), { signal: new AbortController().signal, onProgress }) }
}

test('progress arrives line by line, however the response is split', async () => {
  const { onProgress, result } = send([
    '{"fase":"abr',
    'indo"}\n\nisto não é JSON\n{"fase":"texto","words":3}\n{"fim":true,"nodes":2}',
  ])
  expect(await result).toEqual({ fim: true, nodes: 2 })
  expect(onProgress.mock.calls).toEqual([[{ fase: 'abrindo' }], [{ fase: 'texto', words: 3 }]])
  const whole = send(['{\n"nodes": 2,', '"resumo": "Regras."}'], 'ends', 'application/json')
  expect(await whole.result).toMatchObject({ nodes: 2, edges: 0, resumo: 'Regras.', scope: 'thread' })
})

test('an error, an early end and a long silence end an upload with a reason', async () => {
  await expect(send(['{"error":"O arquivo {n} está vazio.","values":{"n":1}}\n']).result).rejects.toThrow(
    'O arquivo 1 está vazio.',
  )
  await expect(send(['{"fase":"texto"}\n']).result).rejects.toThrow('Resposta incompleta do servidor.')
  await expect(send(['<title>Entre na rede</title>'], 'ends', 'text/html').result).rejects.toThrow(
    'Resposta incompleta',
  )
  await expect(send(['{"fase":"texto"}\n'], 'breaks').result).rejects.toThrow('Falha de conexão.')
  vi.useFakeTimers()
  const hung = expect(send(['{"fase":"texto"}\n'], 'hangs').result).rejects.toThrow('A análise parou de responder.')
  await vi.advanceTimersByTimeAsync(46_000)
  await hung
})

test('a document waits while the account has as many analyses as the service allows', async () => {
  vi.useFakeTimers()
  const answers = [
    new Response('{"error":"Espere uma terminar."}', { status: 429 }),
    new Response('{"fim":true,"nodes":2}\n', { headers: { 'Content-Type': 'application/x-ndjson' } }),
  ]
  vi.stubGlobal('fetch', async () => answers.shift())
  const body = { scope: 'thread' as const, threadId: 1, filename: 'a.md', content: '' }
  const found = upload(body, requestFor(null), { signal: new AbortController().signal, onProgress: () => {} })
  await vi.advanceTimersByTimeAsync(10_000)
  expect(await found).toMatchObject({ nodes: 2 })
})

test('which files a base accepts, and how sizes and web pages are named', () => {
  const largest = 5 * 1024 * 1024
  const refused = (name: string, size = 1) => whyNotTaken({ name, size }).split(/[ .]/)[0]
  expect([refused('RELATORIO.PDF'), refused('notas'), refused('a.png')]).toEqual(['', 'Formato', 'Formato'])
  expect([refused('a.md', largest), refused('a.md', largest + 1)]).toEqual(['', 'Arquivo'])
  expect([0, 1023, 1024, 1_048_064, 1_048_576].map(sizeText)).toEqual(['', '1023 B', '1 KB', '1024 KB', '1,0 MB'])
  const names = ['https://www.exemplo.com/', 'https://exemplo.com/docs//intro/?a=1#b', `https://a.b/${'x'.repeat(60)}`]
  expect(names.map(pageName)).toEqual(['exemplo.com.url', 'exemplo.com-docs-intro.url', `a.b-${'x'.repeat(40)}.url`])
})

test('a card shows the beginning of a large graph, and says how much more there is', () => {
  const nodes = Array.from({ length: 15 }, (_, at) => ({
    id: `${at}`,
    label: `C${at}`,
    type: 'tech' as const,
    summary: '',
  }))
  const edges = Array.from({ length: 12 }, (_, at) => ({ source: '0', target: `${at + 1}`, relation: 'usa' }))
  const map = mapOf({ nodes, edges })!
  expect(map.groups).toMatchObject([{ type: 'tech', more: 3 }])
  expect(map.groups[0].concepts).toHaveLength(12)
  expect(map.most[0]).toEqual({ label: 'C0', degree: 12 })
  expect([map.most.length, map.relations.length, map.moreRelations]).toEqual([5, 10, 2])
  expect(mapOf({ nodes: [], edges: [] })).toBeUndefined()
})
