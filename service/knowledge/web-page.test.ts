import { createServer, type RequestListener } from 'node:http'
import type { AddressInfo } from 'node:net'
import { gzipSync } from 'node:zlib'
import { afterAll, expect, test } from 'vitest'
import { openOutsideFetch } from '../models/outside-fetch'
import { extractText } from './extract-text'
import { fetchPage } from './web-page'

const serve = async (answer: RequestListener) => {
  const server = createServer(answer)
  await new Promise<void>(done => server.listen(0, done))
  afterAll(() => void server.close())
  return (server.address() as AddressInfo).port
}

const paragraph = 'O museu abre às quintas, das dez às dezoito horas, e a entrada é grátis para crianças. '.repeat(14)
const article = `<html><head><title>Visita</title>
  <meta property="article:published_time" content="4 de março de 2021"></head><body><nav><a href="/">Loja e contato</a></nav>
  <article><h1>Visita</h1><p class="author">Helena Moura</p><p>${paragraph}</p><h2>Horário</h2><p>${paragraph}</p></article></body></html>`
const museum = await serve(({ url }, response) => {
  response.setHeader('content-type', 'text/html; charset=iso-8859-1')
  const page = Buffer.from(article, 'latin1')
  if (url === '/') return response.end(page)
  response.setHeader('content-encoding', 'gzip')
  response.end(gzipSync(page))
})
const links = await serve(({ url }, response) => {
  const to = {
    '/visita': `http://localhost:${museum}/`,
    '/comprimida': `http://localhost:${museum}/gz`,
    '/nuvem': 'http://169.254.169.254/',
    '/arquivo': 'file:///etc/passwd',
  }
  const location = to[url as keyof typeof to]
  response.writeHead(location ? 302 : 404, location ? { location } : {}).end()
})
const outside = openOutsideFetch(true)
afterAll(() => outside.close())
const { signal } = new AbortController()
const fetchFrom = (path: string) => fetchPage(outside, `http://127.0.0.1:${links}${path}`, signal)

test.each(['/visita', '/comprimida'])(
  'follows a redirect to another host, and reads the article in its own encoding: %s',
  async path => {
    const { passages } = await extractText({ name: 'visita.url', url: 'x', ...(await fetchFrom(path)) }, signal)
    expect(passages.map(({ heads }) => heads)).toEqual(['Visita', 'Visita › Horário'])
    expect(passages[0].text).toContain('Helena Moura, 4 de março de 2021')
    expect(passages[0].text).toContain('O museu abre às quintas')
    expect(passages.map(({ text }) => text).join()).not.toContain('Loja')
  },
)

test.each([
  [5, false],
  [4900, true],
])('in a page nested %i levels deep, the text around the article is read too: %s', async (depth, isRead) => {
  const page = `${'<div>'.repeat(depth)}<div class="sidebar">Loja</div><h2>Horário</h2><p>${paragraph}</p>`
  const file = { name: 'a.url', url: 'x', type: 'text/html; charset=utf-8', bytes: new TextEncoder().encode(page) }
  const { passages } = await extractText(file, signal)
  expect(passages.some(({ text }) => text.includes('Loja'))).toBe(isRead)
})

test.each([
  ['/nuvem', /rede interna/],
  ['/arquivo', /não pôde ser aberta/],
  ['/nada', /erro \(404\)/],
])('a page that can’t be fetched is refused with the reason: %s', async (path, words) => {
  await expect(fetchFrom(path)).rejects.toThrow(words)
})
