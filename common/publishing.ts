import * as v from 'valibot'
import { exactText } from './field'
import { route } from './route'

const Token = v.pipe(v.string(), v.regex(/^[A-Za-z\d]{1,64}$/))

/** The public part of a message: only these fields leave the owner's account. */
const PublicMessage = v.object({ role: v.picklist(['user', 'ai']), content: v.string() })
export type PublicMessage = v.InferOutput<typeof PublicMessage>

/** The public copy of a thread, as of its last refresh. */
export interface PublicThreadSnapshot {
  token: string
  title: string
  desc: string
  /** Formatted for people. */
  updatedAt: string
  messages: PublicMessage[]
}

/** Publishes a thread, or refreshes its public copy. Each thread has one copy, whichever device asks and how often. */
export const publishThread = route('/public/thread-publish', {
  /** The id that the thread was created with, the same on all devices. */
  threadId: exactText(40),
  title: exactText(1000),
  desc: exactText(5000),
  updatedAt: exactText(100),
  messages: v.array(PublicMessage),
  /** Whether the thread is already published, as far as this device knows. */
  renovar: v.boolean(),
  token: v.nullable(Token),
}).answers<{ token: string }>()

/** Deletes a public copy. Succeeds even if there is none. */
export const unpublishThread = route('/public/thread-unpublish', { token: Token }).answers()

/** Needs no account. */
export const readPublicThread = route('/public/thread', { token: Token }).answers<PublicThreadSnapshot>()
