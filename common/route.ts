import type { GenericSchema, InferInput, InferOutput, ObjectEntries, ObjectSchema } from 'valibot'

/** The schema of a request's body: its fields, or a whole schema if some fields depend on others. */
export type Form = ObjectEntries | GenericSchema

type SchemaOf<Body extends Form> = Body extends ObjectEntries ? ObjectSchema<Body, undefined> : Body
/** `Given` is the body that the page sends, `Taken` the same after validation, with all defaults. */
export type Given<Body extends Form> = InferInput<SchemaOf<Body>>
export type Taken<Body extends Form> = InferOutput<SchemaOf<Body>>

/** The contract of a route, which the page and the service share. Every route is a POST with JSON. */
export interface Route<Body extends Form = Form, Answer = unknown> {
  path: string
  /** Validates each request before the route's code sees it. The build removes it from the page, which only needs the type. */
  body: Body
  /** Always absent: it only carries the response's type. */
  answer?: () => Answer
}

export const route = <Body extends Form = Record<never, never>>(path: string, body = {} as Body) => ({
  /** Sets the response's type; `void` for an empty response. */
  answers: <Answer = void>(): Route<Body, Answer> => ({ path, body }),
})

/** The response to a refused request: a Portuguese text for the page to translate, with the values of its `{places}`. */
export interface Refused {
  error: string
  values?: Record<string, string | number>
  /** Seconds to wait before a retry; 0 if one may help right away. */
  after?: number
}
