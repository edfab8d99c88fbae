import { expect, test } from 'vitest'
import { construirApiMessagesChat } from '../chat/history'
import type { Prompt } from '../chat/prompt'
import { newMessage } from '../threads/message'
import { wholeThread } from '../threads/thread'
import { addRecord } from './files'
import { joinFiles, stage, stagedFiles } from './staged'

// Node has no animation frames, which only a visible page needs.
Object.assign(globalThis, { document: { hidden: true } })

const threadWith = (id: number, files: { name: string; content?: string; extractError?: string }[]) => {
  const thread = wholeThread({ id })
  for (const { name, ...fields } of files) {
    addRecord(thread, { name, type: '' }, { ...fields, contentLength: fields.content?.length })
  }
  return thread
}

const promptIn = (thread: ReturnType<typeof threadWith>, text: string): Prompt => {
  const prompt = { thread, text, message: newMessage({ role: 'user', content: text }) }
  joinFiles(prompt)
  thread.messages.push(prompt.message)
  return prompt
}

test('files are sent once, with a prompt of their own thread, and not if they were removed', () => {
  const [one, other] = [threadWith(1, [{ name: 'a.txt' }, { name: 'b.txt' }]), threadWith(2, [{ name: 'a.txt' }])]
  stage(one, [one.attachments[0].fid!, one.attachments[1].fid!, one.attachments[0].fid!])
  expect(stagedFiles(other)).toEqual([])
  one.attachments.shift()
  expect(promptIn(one, 'Leia').message.attachedFiles?.map(({ name }) => name)).toEqual(['b.txt'])
  expect(stagedFiles(one)).toEqual([])
})

test('a model gets what fits of each file, how much is missing, and why a file has no text', () => {
  const thread = threadWith(1, [
    { name: 'longo.txt', content: 'x'.repeat(100_000) },
    { name: 'curto.csv', content: 'maçã;12' },
    { name: 'velho.doc', extractError: '.doc antigo não suportado — converta para .docx' },
  ])
  stage(
    thread,
    thread.attachments.map(({ fid }) => fid!),
  )
  const { message } = promptIn(thread, 'Compare')
  expect(message.attachedFiles?.map(({ partly }) => partly)).toEqual([true, undefined, undefined])
  const [{ content }] = construirApiMessagesChat(thread)
  expect(content.replace(/x{9,}/, longest => `x*${longest.length}`).replace(/fid#\w{5}/g, 'fid#')).toBe(
    [
      '[Arquivo anexado: "longo.txt" (TXT)]\nConteúdo:\nx*59993\n[... 40.007 de 100.000 caracteres omitidos]',
      '[Arquivo anexado: "curto.csv" (CSV)]\nConteúdo:\nmaçã;12',
      '[Arquivo anexado: "velho.doc" (Word)]\nConteúdo:\n[.doc antigo não suportado — converta para .docx]',
      'Referências de ID neste prompt:\nfid# = arquivo "longo.txt"\nfid# = arquivo "curto.csv"\nfid# = arquivo "velho.doc"',
      'Compare',
    ].join('\n\n'),
  )
})
