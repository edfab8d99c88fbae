import { randomBytes } from 'node:crypto'

/** Creates a unique id that begins with its kind. */
export const newId = (kind: string) => `${kind}_${randomBytes(6).toString('base64url')}`
