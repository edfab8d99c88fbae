import { readdirSync, symlinkSync, writeFileSync } from 'node:fs'
import { get } from 'node:http'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { newAccount } from '../account'
import { newProject } from '../fixture'
import { newPreview } from './preview'

const { home, project, folders } = newProject({
  'index.HTML': '<h1>Olá</h1>',
  'estilo/página 1.css': 'h1 {}',
  '.env': 'SENHA=1',
  'src/.git/config': '[core]',
})
writeFileSync(join(home, 'segredo.txt'), 'segredo')
symlinkSync(join(home, 'segredo.txt'), join(project, 'atalho.txt'))
symlinkSync(join(project, '.env'), join(project, 'ambiente.txt'))

/** Requests exactly this path, which `fetch` would normalise. */
const ask = (base: string, path: string) =>
  new Promise<string>((done, fail) => {
    const { port, pathname } = new URL(base)
    const request = get({ port, host: '127.0.0.1', path: pathname + path }, async response => {
      let text = ''
      for await (const piece of response) text += piece
      done(`${response.statusCode} ${response.headers['content-type']} ${text}`)
    })
    request.on('error', fail)
  })

test('a preview gets the files of its project, but no hidden ones, and none outside of it', async () => {
  const { account, set } = newAccount()
  const { previewStart } = newPreview(folders, account)
  const { base } = await previewStart(project)
  expect(base).toMatch(/^http:\/\/127\.0\.0\.1:\d+\/[0-9a-f]{24}$/)
  expect((await previewStart(project)).base).toBe(base)
  const out = '403 undefined fora da pasta do projeto'
  const none = '404 undefined nao encontrado'
  for (const [path, answer] of [
    ['/index.HTML', '200 text/html; charset=utf-8 <h1>Olá</h1>'],
    ['/estilo/p%C3%A1gina%201.css', '200 text/css; charset=utf-8 h1 {}'],
    ['/%E0', '400 undefined caminho invalido'],
    ['', none],
    ['/estilo', none],
    ['/.env', none],
    ['/src/.git/config', none],
    ['/ambiente.txt', none],
    ['/../index.HTML', none],
    ['/..%2f..%2fsegredo.txt', out],
    ['/atalho.txt', out],
  ]) {
    expect(`${path} ${await ask(base, path)}`).toBe(`${path} ${answer}`)
  }
  await expect(previewStart(home)).rejects.toThrow('Abra uma pasta de projeto antes.')
  set('ana')
  await expect(ask(base, '/index.HTML')).rejects.toThrow()
})

test.runIf(process.platform === 'linux')('a file is closed when the preview stops loading it', async () => {
  writeFileSync(join(project, 'filme.mp4'), Buffer.alloc(8 * 1024 * 1024))
  const { previewStart } = newPreview(folders, newAccount().account)
  const { base } = await previewStart(project)
  const open = () => readdirSync('/proc/self/fd').length
  const before = open()
  for (let time = 0; time < 30; time++) {
    await new Promise(done => {
      const request = get(`${base}/filme.mp4`, response => response.once('data', () => done(request.destroy())))
      request.on('error', () => {})
    })
  }
  await expect.poll(open).toBeLessThan(before + 20)
})
