import type { ContentfulStatusCode } from 'hono/utils/http-status'
import type { Refused } from '../../common/route'
import { filled } from '../../common/text'

/** A refusal in words for people: a Portuguese text with a row in a `words.json`, and what fills its `{places}`. */
export class Refusal extends Error {
  readonly refused: Refused
  constructor(
    public status: ContentfulStatusCode,
    error: string,
    values?: Refused['values'],
    after?: Refused['after'],
  ) {
    super(filled(error, values))
    this.refused = { error, values, after }
  }
}
