import * as v from 'valibot'
import { exactText } from './field'
import { route } from './route'

const Token = v.pipe(v.string(), v.regex(/^[A-Za-z\d]{1,64}$/))

/** What strangers read of a message. Whatever else its record has stays with its owner. */
const PublicMessage = v.object({ role: v.picklist(['user', 'ai']), content: v.string() })
export type PublicMessage = v.InferOutput<typeof PublicMessage>

/** A thread as it was when it was published, or last refreshed. */
export interface PublicThreadSnapshot {
  token: string
  title: string
  desc: string
  /** As people read it. */
  updatedAt: string
  messages: PublicMessage[]
}

/** Gives a thread a public copy, or its copy the present content. A thread has one, whichever device asks and how often. */
export const publishThread = route('/public/thread-publish', {
  /** The number that the thread was made with. */
  threadId: exactText(40),
  title: exactText(1000),
  desc: exactText(5000),
  updatedAt: exactText(100),
  messages: v.array(PublicMessage),
  /** Whether the thread has a copy already, as far as this device knows. */
  renovar: v.boolean(),
  token: v.nullable(Token),
}).answers<{ token: string }>()

/** The copy is gone once this is answered, also when there was none any more. */
export const unpublishThread = route('/public/thread-unpublish', { token: Token }).answers()

/** The one route that needs no account. */
export const readPublicThread = route('/public/thread', { token: Token }).answers<PublicThreadSnapshot>()
