import '../../page/kernel/look.css'
import '../../page/home/grid-view'
import { page } from '../../page/kernel/frame'
import { draw } from '../../page/kernel/markup'
import { state } from '../../page/kernel/state'
import { DEFAULT_FOLDERS } from '../../page/threads/folder'
import { newMessage } from '../../page/threads/message'
import { dateText, wholeThread } from '../../page/threads/thread'

const WORDS =
  `plano lançamento aplicativo conversa reunião código banco dados migração viagem roteiro cliente proposta orçamento
  texto resposta ação lista março revisão "contrato" reforma cláusula pergunta convidada abertura bloco`.split(/\s+/)

/** Typical threads: ten messages each, and a new thread every five hours. */
const makeThreads = (many: number) => {
  let seed = 1
  const any = (most: number) => (seed = (seed * 16807) % 2147483647) % most
  const text = (words: number) => Array.from({ length: words }, () => WORDS[any(WORDS.length)]).join(' ')
  return Array.from({ length: many }, (_, id) => {
    const ts = Date.now() - id * 5 * 3_600_000
    return wholeThread({
      id,
      code: (id + 60_466_176).toString(36).toUpperCase(),
      title: text(4),
      desc: text(12),
      tags: [text(1), text(1)],
      folder: DEFAULT_FOLDERS[any(3)].id,
      kind: 'sync',
      updatedAt: dateText(ts),
      updatedTs: ts,
      messages: Array.from({ length: 10 }, () => newMessage({ role: 'ai', content: text(70), ts })),
    })
  })
}

const median = (times: number[]) => times.sort((a, b) => a - b)[times.length >> 1]

/** The time to run `act` and to lay out the page after it, in ms. */
const work = (act: () => void) => {
  const start = performance.now()
  act()
  void document.body.offsetHeight
  return performance.now() - start
}

const pause = () => new Promise(done => setTimeout(done, 150))

const grid = async (many: number) => {
  const show = () => draw(document.body, page())
  // The real page also draws its frame before it has the account's data.
  show()
  await pause()
  state.folders = DEFAULT_FOLDERS
  state.threads = makeThreads(many)
  const times: Record<string, number> = { 'first screen': work(show) }
  await pause()
  times['drawn again, nothing changed'] = median(Array.from({ length: 20 }, () => work(show)))

  const cards = [...document.querySelectorAll('.cards:not(:empty)')]
  const markup = cards.map(block => block.outerHTML).join('')
  const host = document.createElement('div')
  host.className = 'grid-view'
  document.body.append(host)
  const asText = (html: string) =>
    work(() => {
      host.innerHTML = html
    })
  times['innerHTML of the same cards'] = median(Array.from({ length: 9 }, () => asText(markup)))
  const count = document.querySelectorAll('.cards > .card').length
  times[`innerHTML of all ${many} cards`] = asText(markup.repeat(many / count))
  host.remove()
  await pause()

  document.querySelector<HTMLElement>('#searchInput')!.focus()
  await pause()
  const keys: number[] = []
  for (const search of ['migração do banco', 'zebra', 'reunião']) {
    for (let length = 1; length <= search.length; length++) {
      await pause()
      state.currentSearch = search.slice(0, length)
      keys.push(work(show))
    }
  }
  times['a key in the search, median'] = median(keys)
  times['a key in the search, slowest'] = Math.max(...keys)
  return times
}

Object.assign(window, { grid })
