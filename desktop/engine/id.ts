import { randomBytes } from 'node:crypto'

/** An id that nobody had before, with what it is for in front. */
export const newId = (kind: string) => `${kind}_${randomBytes(6).toString('base64url')}`
