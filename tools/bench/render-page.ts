import '../../page/kernel/look.css'
import { fmtMsgTime } from '../../page/chat/bubble'
import { messageList } from '../../page/chat/conversation'
import { showText } from '../../page/chat/growing-text'
import { draw } from '../../page/kernel/markup'
import { state } from '../../page/kernel/state'
import { newMessage } from '../../page/threads/message'
import { wholeThread } from '../../page/threads/thread'
import { others, type Renderer } from './others'

const ownRenderer =
  (place: 'content' | 'reasoning'): Renderer =>
  host => {
    const message = newMessage({ role: 'ai', isStreaming: true })
    return text => {
      message[place] = text
      showText(host, place, message)
    }
  }

const renderers: Record<string, Renderer> = {
  ...others,
  velmora: ownRenderer('content'),
  'velmora, reasoning': ownRenderer('reasoning'),
}

const ROUNDS = 3

/**
 * Measures how long a text takes to show that arrives in steps, including layout: in total, and the longest step, in ms. Each
 * step counts with its best round, which leaves out the work of other programs.
 */
const stream = (name: string, text: string, steps: number) => {
  const best = Array<number>(steps).fill(Number.POSITIVE_INFINITY)
  for (let round = 0; round < ROUNDS; round++) {
    const host = document.createElement('div')
    host.className = 'prose'
    host.style.width = '640px'
    document.body.append(host)
    const show = renderers[name](host)
    for (let step = 0; step < steps; step++) {
      const start = performance.now()
      show(text.slice(0, Math.round((text.length * (step + 1)) / steps)))
      void host.offsetHeight
      best[step] = Math.min(best[step], performance.now() - start)
    }
    host.remove()
  }
  return { all: best.reduce((sum, time) => sum + time), longest: Math.max(...best) }
}

const frame = () => new Promise(requestAnimationFrame)

const threadOf = (id: number, reply: string, count: number) => {
  const messages = Array.from({ length: count }, (_, at) =>
    newMessage(
      at % 2
        ? { role: 'ai', content: `Resposta ${at}\n\n${reply}`, ts: at }
        : { role: 'user', content: `Pergunta ${at}`, ts: at },
    ),
  )
  return wholeThread({ id, kind: 'sync', messages })
}

const newHost = () => {
  const host = document.createElement('div')
  host.style.cssText = 'display: flex; flex-direction: column; height: 800px'
  document.body.append(host)
  return host
}

let place: HTMLElement | undefined

/** Opens threads one after another, and waits until each is completely drawn. */
const open = async (reply: string, threads: number, count: number) => {
  const host = (place ??= newHost())
  state.threads = Array.from({ length: threads }, (_, at) => threadOf(at + 1, reply, count))
  for (const { id, messages } of state.threads) {
    Object.assign(state, { activeThreadId: id, currentChatMessages: messages })
    draw(host, messageList())
    while (host.querySelector('.stretch:empty')) await frame()
  }
}

/** Measures a long conversation: until it is visible, when it is drawn again unchanged, and while scrolling. */
const conversation = async (reply: string, count: number) => {
  const thread = threadOf(1, reply, count)
  Object.assign(state, { threads: [thread], activeThreadId: 1, currentChatMessages: thread.messages })
  const host = newHost()
  const redraws = () => {
    const start = performance.now()
    for (let time = 0; time < 20; time++) draw(host, messageList())
    return (performance.now() - start) / 20
  }

  // Formatting the first date takes as long as drawing the whole list. In the real page, the start screen has done that already.
  fmtMsgTime(Date.now())
  const start = performance.now()
  draw(host, messageList())
  void host.offsetHeight
  const drawn = performance.now() - start
  await frame()
  await frame()
  const seen = performance.now() - start
  const redrawn = redraws()

  const list = host.querySelector('.messages')!
  const frames: number[] = []
  for (let last = await frame(); frames.length < 240; ) {
    list.scrollTop -= 300
    const now = await frame()
    frames.push(now - last)
    last = now
  }
  frames.sort((a, b) => a - b)
  while (host.querySelector('.stretch:empty')) await frame()
  return {
    'until it is drawn': drawn,
    'until it is seen': seen,
    'drawn again, nothing changed': redrawn,
    'the same when all of it was seen': redraws(),
    'a frame while scrolling, median': frames[120],
    'a frame while scrolling, 99 of 100': frames[237],
  }
}

const bench = { stream, conversation, open }
export type Bench = typeof bench
Object.assign(window, bench)
