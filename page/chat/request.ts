import type { Thread } from '../threads/thread'

/**
 * Where a request to a model goes and whom it is for, fixed when the person acts. It is never looked up again from the
 * screen, which may show another thread by then.
 */
export interface ModelRequest {
  /** The thread that asks. The answer is written into it. */
  thread: Thread | null
  /** "local" goes straight to the person's own model server. A Vault thread has no other channel. */
  channel: 'cloud' | 'local'
  /** The registry id that the backend knows; "local" for the local channel. */
  provider: string
  model: string
  mode: 'texto' | 'codigo' | 'imagem'
  temperature?: number
  effort: 'low' | 'medium' | 'high'
  tracker: boolean
  search: boolean
  /** Address of the local model server at that moment. */
  localUrl: string
  /** The features session that it began in: a late failure never touches another account's catalogue. */
  epoch: number
}
