import { afterEach, expect, test, vi } from 'vitest'
import { type ApiMessage, askWithShorterHistory, construirApiMessagesChat } from '../chat/history'
import type { ModelRequest } from '../chat/request'
import type { Turn } from '../chat/turn'
import { state } from '../kernel/state'
import { type ChatMessage, newMessage } from '../threads/message'
import { wholeThread } from '../threads/thread'
import { getChatFolderContext } from './context'
import { whyNotOverwrite } from './known-text'
import { linkHere } from './links'
import { notice } from './notice'
import { processChatAICmd } from './reading'
import { buildWorkspaceTree, flattenWorkspaceTree } from './tree'

vi.hoisted(() => {
  vi.stubGlobal('addEventListener', () => {})
})
vi.mock('./folder', async () => ({
  listingOf: ({ folderPath }: { folderPath: string }) => state.workspaceFiles[folderPath],
}))
afterEach(() => vi.unstubAllGlobals())

const entry = (path: string, isDirectory = false) => ({ name: path.split(/[/\\]/).at(-1)!, path, isDirectory, size: 1 })

test('a folder’s entries are arranged as a tree, folders first', () => {
  const entries = [
    entry('C:\\site\\b.md'),
    entry('C:\\site\\src', true),
    entry('C:\\site\\src\\z.js'),
    entry('C:\\site\\src\\lib', true),
    entry('C:\\site\\a.md'),
    entry('C:\\site\\a.md\\perdido'),
    entry('D:\\fora.txt'),
  ]
  const rows = (expanded = {}) =>
    flattenWorkspaceTree(buildWorkspaceTree('C:\\site\\', entries), expanded).map(({ depth, name }) => depth + name)
  expect(rows()).toEqual(['0src', '1lib', '1z.js', '0a.md', '0b.md', '0fora.txt', '0perdido'])
  expect(rows({ 'C:/site/src': false })).toEqual(['0src', '0a.md', '0b.md', '0fora.txt', '0perdido'])
})

test('the model gets the list of files, as far as a prompt has room for it', () => {
  const thread = wholeThread({ folderPath: '/site' })
  state.workspaceFiles = { '/site': { entries: [], isCut: false } }
  expect(getChatFolderContext(thread)).toBe('')
  const many = Array.from({ length: 2000 }, (_, at) => entry(`/site/src/componente-${at}.js`))
  state.workspaceFiles = { '/site': { entries: [entry('/site/src', true), ...many], isCut: false } }
  const context = getChatFolderContext(thread)
  expect(context).toContain('`/site`\nArquivos:\n  📁 src/\n  📄 src/componente-0.js\n')
  expect(context).toContain('a pasta tem mais')
  expect(context.length).toBeLessThan(21_000)
})

/** A thread, and `reply`, with which its model asks for this file. */
const threadAskingFor = (path: string, content = 'x'.repeat(50_000)) => {
  const messages = [newMessage({ role: 'user', content: 'O que diz?' })]
  const thread = wholeThread({ id: 1, folderPath: '/site', messages })
  linkHere(thread, '/site')
  const readFile = vi.fn(async (path: string) =>
    path.endsWith('.png') ? { type: 'binary' } : { type: 'text', content, version: `${content.length}` },
  )
  vi.stubGlobal('window', { workspace: { readFile } })
  vi.stubGlobal('document', { hidden: true })
  const stop = new AbortController()
  const turn = { thread, signal: stop.signal } as Turn
  const reply = async (text = `[READ:${path}]`) => {
    const message: ChatMessage = newMessage({ role: 'ai', content: text })
    thread.messages.push(message)
    return processChatAICmd(turn, message)
  }
  return { thread, readFile, reply, stop: () => stop.abort() }
}

test.each([
  ['src\\a.js', '/site/src/a.js'],
  ['/site/src/../b.js', '/site/src/../b.js'],
  ['ler[1].txt', '/site/ler[1].txt'],
  ['app/[[...slug]]/[id].tsx', '/site/app/[[...slug]]/[id].tsx'],
  ['a.js] e depois [READ:b.js', '/site/a.js'],
  ['../segredo', null],
  ['/site-velho/a.js', null],
  ['src/../../segredo', null],
])('a model that asks for %s reads %s', async (path, read) => {
  const { readFile, reply, thread } = threadAskingFor(path)
  expect(await reply()).toBe(!!read)
  expect(readFile.mock.calls).toEqual(read ? [[read, '/site']] : [])
  if (!read) expect(thread.messages.at(-1)?.content).toContain('fora da pasta vinculada')
})

test('a folder that was not linked on this computer is not read', async () => {
  const { readFile, reply, thread } = threadAskingFor('a.js')
  thread.folderPath = '/outra'
  expect(await reply()).toBe(false)
  expect(readFile).not.toHaveBeenCalled()
  expect(thread.messages.at(-1)?.content).toContain('não foi escolhida neste computador')
})

test('a model reads up to four files for one question, and still gets the question itself', async () => {
  const { thread, reply, readFile } = threadAskingFor('a.js', '```\n'.repeat(20_000))
  const repliesWithFile = async (ask = reply) => {
    let count = 0
    while (await ask()) count++
    return count
  }
  expect(await repliesWithFile()).toBe(4)
  expect(readFile).toHaveBeenCalledTimes(4)
  // Both the person and the model learn that there is more.
  expect(thread.messages[2].content).toBe('A IA só leu o começo de **a.js**: 35.000 caracteres.')
  expect(thread.messages[3].content).toMatch(/\n````js\n```\n.*\n\[resultado truncado\]\n````\n/s)
  expect(construirApiMessagesChat(thread)[0].content).toBe('O que diz?')
  const withContract = threadAskingFor('a.js')
  const contract = { name: 'contrato.pdf', type: 'PDF', content: 'x'.repeat(60_000) }
  Object.assign(withContract.thread.messages[0], { attachedFiles: [contract], promptText: 'O que diz?' })
  expect(await repliesWithFile(withContract.reply)).toBe(4)
  expect(construirApiMessagesChat(withContract.thread)[0].content).toContain('O que diz?')
  // If all files together are too long for the model, it gets fewer of them.
  const sent = await askWithShorterHistory(
    { thread, provider: 'a', model: 'b' } as ModelRequest,
    construirApiMessagesChat(thread),
    async (history: ApiMessage[]) => {
      const texts = history.map(({ content }) => content)
      if (texts.join('').length > 50_000) throw new Error('The prompt is too long')
      return texts
    },
  )
  expect(sent).toEqual(expect.arrayContaining(['O que diz?', expect.stringContaining('[Conteúdo de a.js]')]))
  // The limit counts for each question.
  thread.messages.push(newMessage({ role: 'user', content: 'E agora?' }))
  expect(await reply()).toBe(true)
})

test('the person is told if a file can’t be read, and Stop ends the reading', async () => {
  const picture = threadAskingFor('foto.png')
  expect(await picture.reply()).toBe(false)
  expect(picture.thread.messages.at(-1)?.content).toBe('Arquivo **foto.png** é binário e não pode ser lido como texto.')
  const { reply, stop, thread } = threadAskingFor('a.js')
  stop()
  expect(await reply()).toBe(false)
  expect(thread.messages).toHaveLength(2)
})

test.each([
  ['the text that was read', 'a2', undefined],
  ['what another reply has made of it since', 'a3', undefined],
  ['what the person has made of it', 'a4', 'mudou'],
  ['what was read after the reply', 'a5', 'mudou'],
  ['a file of which only the beginning was read', 'b1', 'só leu o começo'],
  ['a file that nobody has read', 'c1', undefined],
])('whether a reply’s code may replace %s', (_, version, reason) => {
  const reads = (place: string, version: string, isPart = false) =>
    newMessage({ role: 'user', isWorkspaceContext: true, knownText: { place, version, isPart } })
  const reply = newMessage({ role: 'ai', content: 'Assim:\n```js\num\n```\ne\n```js\n\n  dois\n' })
  const messages = [
    reads('/site/a.js', 'a1'),
    reads('/site/src/../a.js', 'a2'),
    reads('/site/b.js', 'b1', true),
    reply,
    notice('Alterações salvas', { place: '/site/a.js', version: 'a3', isWritten: true }),
    reads('/site/a.js', 'a5'),
  ]
  const thread = wholeThread({ folderPath: '/site', messages })
  const why = (code: string) => whyNotOverwrite(thread, reply, code, `/site/${version[0]}.js`, version)
  const expected = reason ? expect.stringContaining(reason) : undefined
  expect(why('dois')).toEqual(expected)
  // If the reply was cut off, its last block is incomplete.
  reply.failure = 'Resposta interrompida.'
  expect(why('dois')).toContain('parou no meio')
  expect(why('um')).toEqual(expected)
})
