/** What is analysed: a file or a web page. */
export interface AnalysisSource {
  name: string
  file?: File
  url?: string
  /** Set if the person agreed that the address may leave a thread that otherwise stays on this device. */
  isAgreed?: boolean
  /** The text that people read instead of the analysis, and the most parts of the document to analyse. */
  docMd?: string
  maxChunks?: number
  /** For an imported conversation: its thread's title and `knowledgeId`, by which that thread's knowledge comes too. */
  conversation?: { title: string; from: number }
  /** Keys of the documents that this one replaces. */
  replaces?: string[]
  /** The id of the thread's file, if it is one. */
  fid?: string
}

/** Where the knowledge goes. With "chat", the analysis only shows in the thread, and no base stores it. */
export type Destination = { scope: 'thread' | 'chat' } | { scope: 'project'; projectId: string }
