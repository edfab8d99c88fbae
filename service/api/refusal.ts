import type { ContentfulStatusCode } from 'hono/utils/http-status'
import type { ErrorBody } from '../../common/route'
import { fillPlaces } from '../../common/text'

/** A refusal in words for people: a Portuguese text with a row in a `words.json`, and what fills its `{places}`. */
export class Refusal extends Error {
  readonly refused: ErrorBody
  constructor(
    public status: ContentfulStatusCode,
    error: string,
    values?: ErrorBody['values'],
    after?: ErrorBody['after'],
  ) {
    super(fillPlaces(error, values))
    this.refused = { error, values, after }
  }
}
