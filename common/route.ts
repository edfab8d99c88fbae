import type { GenericSchema } from 'valibot'

/** One route of the service, as the service and the page both know it. Every route is a POST with JSON. */
export interface Route<Body extends GenericSchema = GenericSchema, Answer = unknown> {
  path: string
  /** What the service takes. A body of another form is refused before the route's own code sees it. The page has only the type. */
  body: Body
  /** Never there: it only carries the answer's type. */
  answer?: () => Answer
}

export const route = <Body extends GenericSchema>(path: string, body: Body) => ({
  /** A route that has nothing to say answers `void`. */
  answers: <Answer = void>(): Route<Body, Answer> => Object.freeze({ path, body }),
})

/** What the service answers when it refuses: a Portuguese text and what fills its `{places}`. The page translates it. */
export interface Refused {
  error: string
  values?: Record<string, string | number>
  /** Seconds after which the same may be asked again; 0 where that may help in a moment. */
  after?: number
}
