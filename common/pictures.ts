import * as v from 'valibot'
import { exactText } from './field'
import { route } from './route'

/** Work that an API goes on with after its answer. */
const Task = v.object({
  task_id: v.pipe(v.string(), v.regex(/^[\w-]{1,200}$/)),
  /** The API that has it. */
  provider: v.string(),
})
type PictureTask = v.InferOutput<typeof Task>

/** A picture that somebody asked for, as its message remembers it. */
export interface WantedPicture {
  prompt: string
  /** Width*height. */
  size: string
  /** The picture API and its model; empty for the account's first one. */
  provider: string
  model: string
  /** An API is at work on it. */
  task?: PictureTask
}

const Side = v.pipe(v.number(), v.minValue(64), v.maxValue(3840))

/**
 * Makes a picture from words. Its address is one of this service, open to whoever has it, for 24 hours. An API that takes
 * its time gives a task to ask about.
 */
export const makePicture = route('/image', {
  prompt: v.pipe(v.string(), v.trim(), v.minLength(1), v.maxLength(32_000, 'A descrição da imagem é longa demais.')),
  /** Width and height in pixels, as 1280*1280. An API gets the nearest size that it takes. */
  size: v.pipe(
    v.optional(v.string(), '1024*1024'),
    v.regex(/^\d+\*\d+$/),
    v.transform(size => size.split('*').map(Number)),
    v.tuple([Side, Side]),
  ),
  /** Empty: the first picture API of the account. */
  provider: v.optional(v.string(), ''),
  model: v.optional(exactText(200), ''),
}).answers<{ imageUrl: string } | PictureTask>()

export const pictureStatus = route('/image-status', Task).answers<
  { status: 'RUNNING' | 'FAILED' } | { status: 'SUCCEEDED'; imageUrl: string }
>()
