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

/* Actions that read other threads, except those that the concierge's model may not know of. */

/** How many characters are read of a message, and of a whole thread: a report has no room for more. */
const LONGEST = 300
const MOST = 1900

/** The part of a message in which one of these words first occurs, or else its beginning. */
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
  // An answer may not repeat the words of its question.
  const relevant = said.filter(({ who }, at) => isAbout(at) || (who === 'IA' && isAbout(at - 1)))
  // If there is too much, the oldest lines are dropped, since later ones may correct them.
  const lines = (relevant.length ? relevant : said).map(({ who, text }) => `[${who}] ${passage(text, words)}`)
  if (!relevant.length) return lines.join('\n').slice(0, MOST)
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

/** Shows the threads that a search finds, and gives the model their ids. */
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
