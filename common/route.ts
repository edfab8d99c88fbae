import type { GenericSchema, InferInput, InferOutput, ObjectEntries, ObjectSchema } from 'valibot'

/** The schema of a request's body: its fields, or a whole schema if some fields depend on others. */
export type BodySchema = ObjectEntries | GenericSchema

type SchemaOf<Body extends BodySchema> = Body extends ObjectEntries ? ObjectSchema<Body, undefined> : Body
/** `SentBody` is the body that the page sends, `ValidBody` the same after validation, with all defaults. */
export type SentBody<Body extends BodySchema> = InferInput<SchemaOf<Body>>
export type ValidBody<Body extends BodySchema> = InferOutput<SchemaOf<Body>>

/** The contract of a route, which the page and the service share. Every route is a POST with JSON. */
export interface Route<Body extends BodySchema = BodySchema, Answer = unknown> {
  path: string
  /** Validates each request before the route's code sees it. The build removes it from the page, which only needs the type. */
  body: Body
  /** Always absent: it only carries the response's type. */
  answer?: () => Answer
}

export const route = <Body extends BodySchema = Record<never, never>>(path: string, body = {} as Body) => ({
  /** Sets the response's type; `void` for an empty response. */
  answers: <Answer = void>(): Route<Body, Answer> => ({ path, body }),
})

/**
 * The header with a request's own id. If a connection breaks before the response, browsers send the same request again by
 * themselves, with the same id.
 */
export const REQUEST_ID_HEADER = 'Idempotency-Key'

/** The response to a refused request: a Portuguese text for the page to translate, with the values of its `{places}`. */
export interface ErrorBody {
  error: string
  values?: Record<string, string | number>
  /** Seconds to wait before a retry; 0 if one may help right away. */
  after?: number
}
