import { beginning } from '../../common/text'
import { conversationOf, messageText } from '../chat/transcript'
import { withoutMarkers } from '../content/markers'
import { getFilteredThreads } from '../home/grid'
import { handleSearch, setFilter } from '../home/grid-filter'
import { translatedError } from '../kernel/language'
import { state } from '../kernel/state'
import { listedThreads } from '../threads/cards'
import { mayConciergeKnow } from '../threads/kind'
import type { Thread } from '../threads/thread'
import { acharThread, type RunAction } from './action'
import { titleForModel } from './snapshot'

/* Actions that read other threads, except those that the concierge's model may not know of. */

/** How many characters are read of a message, and of a whole thread: a report has no room for more. */
const MAX_PASSAGE_CHARS = 300
const MAX_DIGEST_CHARS = 1900

/** The part of a message in which one of these words first occurs, or else its beginning. */
const passage = (text: string, words: string[]) => {
  const positions = words.map(word => text.toLowerCase().indexOf(word)).filter(at => at >= 0)
  const skipped = positions.length ? text.slice(0, Math.max(0, Math.min(...positions) - MAX_PASSAGE_CHARS / 3)) : ''
  // A number at this place is read from its first digit on: 1.234 is not 234.
  const start = skipped.replace(/[\d.,\p{Zs}]{1,20}$/u, '').length
  return `${start ? '…' : ''}${beginning(text.slice(start), MAX_PASSAGE_CHARS)}`
}

const digest = (thread: Thread, topic: string) => {
  const words = topic.toLowerCase().match(/[\p{L}\p{N}]{3,}/gu) ?? []
  const messages = conversationOf(thread).map(message => ({
    who: message.role === 'user' ? 'USUÁRIO' : 'IA',
    text: withoutMarkers(messageText(message)).trim(),
  }))
  const isAbout = (at: number) => words.some(word => messages[at]?.text.toLowerCase().includes(word))
  // An answer may not repeat the words of its question.
  const relevant = messages.filter(({ who }, at) => isAbout(at) || (who === 'IA' && isAbout(at - 1)))
  const lines = (relevant.length ? relevant : messages).map(({ who, text }) => `[${who}] ${passage(text, words)}`)
  if (!relevant.length) return beginning(lines.join('\n'), MAX_DIGEST_CHARS)
  // If too much is about the topic, the oldest lines are dropped, since later ones may correct them.
  while (lines.join('\n').length > MAX_DIGEST_CHARS) lines.shift()
  return lines.join('\n')
}

export const resumirThread: RunAction = async ([id, topic = '']) => {
  const thread = await acharThread(id)
  if (thread.kind === 'cofre') {
    throw translatedError('Essa thread está em Modo Cofre: o conteúdo dela não sai deste aparelho.')
  }
  const dados = mayConciergeKnow(thread) && digest(thread, topic)
  return dados
    ? { resultado: `Conteúdo da thread ${JSON.stringify(thread.title)}`, dados }
    : { resultado: 'Essa thread ainda não tem conteúdo.' }
}

const MAX_FOUND = 10

/** Shows the threads that a search finds, and gives the model their ids. */
export const buscar: RunAction = ([texto], { aim, talk }) => {
  state.searchScope = 'geral'
  setFilter('active')
  handleSearch(texto)
  aim.thread = undefined
  const found = getFilteredThreads().filter(mayConciergeKnow)
  const shown = found.slice(0, MAX_FOUND).map(one => `${one.id}: ${titleForModel(one, talk)}`)
  return { resultado: [`${found.length} thread(s)`, ...shown].join('\n') }
}

export const titleOf = (id = '') => {
  const found = listedThreads().find(thread => String(thread.id) === id)
  return found?.title ?? ''
}
