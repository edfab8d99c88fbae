/** What is analysed: a file, or the page at an address. */
export interface Source {
  name: string
  file?: File
  url?: string
  /** The person agreed that this address leaves a thread of which nothing else does. */
  isAgreed?: boolean
  /** What people read in the place of its analysis, and the most parts that are analysed. */
  docMd?: string
  maxChunks?: number
  /** The thread whose conversation it is: its title, and the number by which what it had learnt itself is found. */
  conversation?: { title: string; from: number }
  /** Keys of the documents in whose place it comes. */
  replaces?: string[]
  /** The thread's file that it is. */
  fid?: string
}

/** Where the knowledge goes; "chat" keeps it nowhere. */
export type Place = { scope: 'thread' | 'chat' } | { scope: 'project'; projectId: string }
