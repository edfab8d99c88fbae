import { saidIn, wordsOf } from '../chat/transcript'
import { withoutMarkers } from '../content/markers'
import { getFilteredThreads } from '../home/grid'
import { handleSearch, setFilter } from '../home/grid-filter'
import { failure } from '../kernel/language'
import { state } from '../kernel/state'
import { listedThreads } from '../threads/cards'
import { isTold } from '../threads/kind'
import type { Thread } from '../threads/thread'
import { acharThread, type Run } from './act'
import { toldTitle } from './snapshot'

/* What is said in other threads. Nothing is read of one that no model may hear of. */

/** Characters of a message, and of everything that is read of a thread at once: a report holds no more. */
const LONGEST = 300
const MOST = 1900

/** What a message says about a subject, or how it begins. */
const passage = (text: string, words: string[]) => {
  const found = words.map(word => text.toLowerCase().indexOf(word)).filter(at => at >= 0)
  const from = found.length ? Math.max(0, Math.min(...found) - LONGEST / 3) : 0
  return `${from ? '…' : ''}${text.slice(from, from + LONGEST)}`
}

const digest = (thread: Thread, about: string) => {
  const words = about.toLowerCase().match(/[\p{L}\p{N}]{3,}/gu) ?? []
  const said = saidIn(thread).map(message => ({
    who: message.role === 'user' ? 'USUÁRIO' : 'IA',
    text: withoutMarkers(wordsOf(message)).trim(),
  }))
  const isAbout = (at: number) => words.some(word => said[at]?.text.toLowerCase().includes(word))
  // The answer to a question about it may not name it again.
  const telling = said.filter(({ who }, at) => isAbout(at) || (who === 'IA' && isAbout(at - 1)))
  // What was said last about something is what holds.
  const lines = (telling.length ? telling : said).map(({ who, text }) => `[${who}] ${passage(text, words)}`)
  if (!telling.length) return lines.join('\n').slice(0, MOST)
  while (lines.join('\n').length > MOST) lines.shift()
  return lines.join('\n')
}

export const resumirThread: Run = async ([id, about = '']) => {
  const thread = await acharThread(id)
  if (thread.kind === 'cofre') {
    throw failure('Essa thread está em Modo Cofre: o conteúdo dela não sai deste aparelho.')
  }
  const dados = isTold(thread) && digest(thread, about)
  return dados
    ? { resultado: `Conteúdo da thread ${JSON.stringify(thread.title)}`, dados }
    : { resultado: 'Essa thread ainda não tem conteúdo.' }
}

const FOUND = 10

/** Shows what is found, and tells the model where that is. */
export const buscar: Run = ([texto], { aim, talk }) => {
  state.searchScope = 'geral'
  setFilter('active')
  handleSearch(texto)
  aim.thread = undefined
  const found = getFilteredThreads().filter(isTold)
  const shown = found.slice(0, FOUND).map(one => `${one.id}: ${toldTitle(one, talk)}`)
  return { resultado: [`${found.length} thread(s)`, ...shown].join('\n') }
}

export const titleOf = (id = '') => {
  const found = listedThreads().find(thread => String(thread.id) === id)
  return found?.title ?? ''
}
