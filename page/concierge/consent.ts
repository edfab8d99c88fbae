import { isHeard } from '../threads/kind'
import { isDefaultThreadTitle, type Thread } from '../threads/thread'
import type { Marked } from './markers'
import { addressOf } from './outside'
import type { Source, Talk } from './talk'

/**
 * What an action does, for good or ill. None publishes a thread, shares one or invites people: for that, windows open in which
 * the person does it.
 *
 * - `shows`: it opens, reads or looks for something of the person's own.
 * - `arranges`: it changes what the person sees in its place, and changes back there; no word gets anywhere.
 * - `keeps`: it leaves a name or a choice that stays.
 * - `searches`: its words go to a search on the web.
 * - `drafts`: its words stand in a prompt box, where a room reads along as soon as the person types.
 * - `sends`: its words go into a thread, to its model and to whoever else is there.
 * - `connects`: it lets a thread use tools.
 * - `lasts`: all models go by it from then on.
 */
export type Effect = 'shows' | 'arranges' | 'keeps' | 'searches' | 'drafts' | 'sends' | 'connects' | 'lasts'

/** These happen in a thread, or change what can happen there. */
export const IN_THREAD = new Set<Effect>(['drafts', 'sends', 'connects'])

type Rule = (read: Source[], thread?: Thread) => boolean

const never: Rule = () => false
const afterAny: Rule = read => read.length > 0
// Names are with every question. The little that fits into them can do no harm here.
const afterTexts: Rule = read => read.some(source => source !== 'names')

const RULES: Record<Effect, Rule> = {
  shows: never,
  arranges: never,
  keeps: afterTexts,
  searches: afterTexts,
  drafts: (read, thread) => isHeard(thread) && read.length > 0,
  // A thread may hear again what was read in it, but nobody else.
  sends: (read, thread) =>
    isHeard(thread) ? read.length > 0 : read.some(source => source !== 'names' && source !== thread?.id),
  connects: afterAny,
  lasts: afterAny,
}

type Known = Pick<Talk, 'read' | 'addresses'>

/** A page whose address the person wrote is one that they asked for; but it doesn't say itself that others are to learn from it. */
const isAskedFor = ({ id, args: [url = '', place] }: Marked, { read, addresses }: Known) =>
  id === 'analisar-url' && addresses.has(addressOf(url) ?? '') && !(place === 'project' && afterTexts([...read]))

/** Whether an action waits for the person's click, since somebody else's words may be why the model wants it. */
export const needsClick = (effect: Effect, action: Marked, talk: Known, thread?: Thread) =>
  RULES[effect]([...talk.read], thread) && !isAskedFor(action, talk)

const segmenter = new Intl.Segmenter(undefined, { granularity: 'word' })

/** Whether a text has no more words than that, in scripts that leave no blanks between them too: a name, and no request. */
export const isBrief = (text: string, words: number) =>
  text.length <= words * 20 && [...segmenter.segment(text)].filter(({ isWordLike }) => isWordLike).length <= words

/** Whether the person or the program named a thread. Others are called as a model or somebody else wants. */
export const isOwnName = ({ title, givenTitle, tags }: Pick<Thread, 'title' | 'givenTitle' | 'tags'>) =>
  (title === givenTitle || (isDefaultThreadTitle(title) && isBrief(title, 6))) && tags.every(tag => isBrief(tag, 2))
