import { beforeEach, expect, test, vi } from 'vitest'
import { attach, stage, stagedFiles } from '../documents/staged'
import { services } from '../kernel/services'
import { state } from '../kernel/state'
import { newMessage } from '../threads/message'
import { type Thread, wholeThread } from '../threads/thread'
import type { ReplyListener } from './client'
import { sendPrompt } from './send'
import { newReply } from './stream'

vi.mock('../kernel/announce')

/** How the model answers. `signal` is aborted when the person stops the answer. */
let answer: (listening: ReplyListener) => Promise<string>
vi.mock('./client', () => ({
  callLocalLLM: async () => '',
  callLocalLLMStream: async (_: unknown, __: unknown, listening: ReplyListener) => ({
    ...newReply(),
    text: await answer(listening),
  }),
}))

let thread: Thread
beforeEach(() => {
  vi.stubGlobal('document', { hidden: true, querySelectorAll: () => [] })
  thread = wholeThread({ id: 1, kind: 'sync' })
  const provider = { id: 'a', provider: 'a', name: 'A', models: ['m'], model: 'm' }
  Object.assign(state, { threads: [thread], activeThreadId: null, promptText: 'Um rascunho', answering: null })
  Object.assign(state, {
    userFeatures: {},
    currentProviderId: 'a',
    localSettings: { providers: [provider], imageProviders: [] },
  })
})

test('a prompt is answered in its own thread, and the prompt box stays as it is', async () => {
  answer = async ({ onChunk }) => {
    onChunk('Cla')
    return 'Claro.'
  }
  const { reply } = await sendPrompt(thread, ' Pode? ')
  expect(thread.messages.map(({ role, content }) => [role, content])).toEqual([
    ['user', 'Pode?'],
    ['ai', 'Claro.'],
  ])
  expect(reply).toBe(thread.messages[1])
  expect(state.promptText).toBe('Um rascunho')
})

test('a prompt takes along the files that it names by id, and those in the prompt box stay there', async () => {
  Object.assign(services, { documents: { attach } })
  const asText = { type: 'text/plain', date: '', extracting: false, storageId: null }
  const files = [
    { fid: 'a', name: 'lista.txt', content: 'Pão e queijo', ...asText },
    { fid: 'b', name: 'rascunho.txt', content: 'Nada ainda', ...asText },
  ]
  Object.assign(thread, { attachments: files })
  stage(thread, ['b'])
  answer = async () => 'Pão e queijo.'
  await sendPrompt(thread, 'O que falta?', ['a'])
  expect(thread.messages[0].attachedFiles).toMatchObject([{ name: 'lista.txt', content: 'Pão e queijo' }])
  expect(stagedFiles(thread)).toMatchObject([{ fid: 'b' }])
})

test('the caller gets the reason if there is no reply', async () => {
  answer = async () => {
    throw new Error('Caiu')
  }
  expect(await sendPrompt(thread, 'Oi')).toEqual({ reason: 'Erro ao conectar: Caiu. Tente novamente.' })
  const undecided = wholeThread({ id: 2, messages: [newMessage({ role: 'ai', content: 'Oi!' })] })
  state.threads.push(undecided)
  expect((await sendPrompt(undecided, 'Oi')).reason).toMatch(/^Escolha primeiro/)
  expect(undecided.messages).toHaveLength(1)
})

test('a prompt that is sent during an answer is refused, and does not stop that answer', async () => {
  let end = (_: string) => {}
  const asked = new Promise<void>(begun => {
    answer = ({ signal }) => {
      begun()
      return new Promise(done => {
        end = text => done(signal.aborted ? 'Parada' : text)
      })
    }
  })
  const first = sendPrompt(thread, 'Primeira')
  await asked
  expect((await sendPrompt(thread, 'Segunda')).reason).toMatch(/^Aguarde/)
  end('Inteira')
  expect((await first).reply?.content).toBe('Inteira')
})
