import type { Words } from '../../common/coding'
import { filled } from '../../common/text'

/** What people read of a failure, in their language, and what a model does: it may need to know more. */
export const failure = (words: Words, message = filled(words.text, words.values)) =>
  Object.assign(new Error(message), { words })
