import * as v from 'valibot'
import { exactText } from './field'
import { type ErrorBody, route } from './route'

/** An unfinished picture: the API, or the service itself, goes on working on it. */
const Task = v.object({
  task_id: v.pipe(v.string(), v.regex(/^[\w-]{1,200}$/)),
  /** The id of the API. */
  provider: v.string(),
})
type PictureTask = v.InferOutput<typeof Task>

/** What a person asked for, as it is stored with the picture's message. */
export interface PictureRequest {
  prompt: string
  /** Width and height in pixels, as 1280*1280. */
  size: string
  /** The ids of the picture API and its model; empty for the account's first API. */
  provider: string
  model: string
  /** Set while an API is working on the picture. */
  task?: PictureTask
}

const Side = v.pipe(v.number(), v.minValue(64), v.maxValue(3840))

/**
 * Generates a picture. Its URL is on this service and works for 24 hours, for everybody who knows it. If it takes longer than a
 * few seconds, a task comes instead: ask `pictureStatus` about it.
 */
export const makePicture = route('/image', {
  prompt: v.pipe(v.string(), v.trim(), v.minLength(1), v.maxLength(32_000, 'A descrição da imagem é longa demais.')),
  /** As 1280*1280. An API gets the nearest size that it supports. */
  size: v.pipe(
    v.optional(v.string(), '1024*1024'),
    v.regex(/^\d+\*\d+$/),
    v.transform(size => size.split('*').map(Number)),
    v.tuple([Side, Side]),
  ),
  /** Empty for the account's first picture API. */
  provider: v.optional(v.string(), ''),
  model: v.optional(exactText(200), ''),
}).answers<{ imageUrl: string } | PictureTask>()

export type PictureState =
  | { status: 'RUNNING' }
  /** With the reason, where it is known, and the HTTP status that goes with it. */
  | { status: 'FAILED'; refused?: ErrorBody & { status: number } }
  | { status: 'SUCCEEDED'; imageUrl: string }

export const pictureStatus = route('/image-status', Task).answers<PictureState>()
