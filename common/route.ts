import type { GenericSchema, InferInput, InferOutput, ObjectEntries, ObjectSchema } from 'valibot'

/** What a body holds: its fields, or a schema where some go only with others. */
export type Form = ObjectEntries | GenericSchema

type SchemaOf<Body extends Form> = Body extends ObjectEntries ? ObjectSchema<Body, undefined> : Body
/** A body as the page gives it, and as the service takes it. */
export type Given<Body extends Form> = InferInput<SchemaOf<Body>>
export type Taken<Body extends Form> = InferOutput<SchemaOf<Body>>

/** One route of the service, as the service and the page both know it. Every route is a POST with JSON. */
export interface Route<Body extends Form = Form, Answer = unknown> {
  path: string
  /** What the service takes. A body of another form is refused before the route's own code sees it. The page has only the type. */
  body: Body
  /** Never there: it only carries the answer's type. */
  answer?: () => Answer
}

export const route = <Body extends Form = Record<never, never>>(path: string, body = {} as Body) => ({
  /** A route that has nothing to say answers `void`. */
  answers: <Answer = void>(): Route<Body, Answer> => ({ path, body }),
})

/** What the service answers when it refuses: a Portuguese text and what fills its `{places}`. The page translates it. */
export interface Refused {
  error: string
  values?: Record<string, string | number>
  /** Seconds after which the same may be asked again; 0 where that may help in a moment. */
  after?: number
}
