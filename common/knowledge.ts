import * as v from 'valibot'
import type { SaveResult } from './concurrent-edits'
import { BaseHash, exactText } from './field'
import { type ErrorBody, route } from './route'

const ProjectId = exactText(60)
const DocKey = exactText(100)

/** A knowledge base, shared within an organisation or a person's own. */
export interface KnowledgeProject {
  id: string
  name: string
  /** Whether it is the caller's own, which nobody else can open. */
  isOwn: boolean
}

export const listProjects = route('/projects/list').answers<{
  projects: KnowledgeProject[]
  /** Who owns a new project: the organisation or the person. */
  scope: 'org' | 'user'
  /** Whether the caller may create, rename, clear and delete projects. */
  canManage: boolean
}>()

const ProjectName = v.pipe(
  v.string(),
  v.trim(),
  v.minLength(1, 'Dê um nome ao projeto.'),
  v.maxLength(120, 'O nome do projeto é longo demais.'),
)

export const createProject = route('/projects/create', { name: ProjectName }).answers<{ id: string }>()
export const renameProject = route('/projects/rename', { projectId: ProjectId, name: ProjectName }).answers()
/** Deletes a project with its knowledge base. */
export const deleteProject = route('/projects/delete', { projectId: ProjectId }).answers()

/** Names the knowledge base of a thread, by the id that the thread was created with, or of a project. */
const thread = { scope: v.literal('thread'), threadId: v.number() }
const project = { scope: v.literal('project'), projectId: ProjectId }
const Base = v.variant('scope', [v.object(thread), v.object(project)])
export type KnowledgeBase = v.InferOutput<typeof Base>

export interface KnowledgeDocument {
  name: string
  key: string
  /** Bytes. */
  size: number
  /** When it was added, in ISO 8601. */
  date: string
  /** The structured analysis and the summary, both Markdown. A large base leaves them out: ask `readAnalysis`. */
  md?: string
  resumo?: string
  /** Whether there is a summary, even if a large base leaves it out. Absent from an older service. */
  isLearnt?: boolean
  /** Whether a person has replaced the analysis by their own text. Absent from an older service. */
  isRevised?: boolean
  /** Whether the caller may remove it and edit its analysis. */
  canChange: boolean
}

export interface KnowledgeHealth {
  /** The numbers of concepts and of relations between them. */
  nodes: number
  edges: number
  /** The share of all possible relations that exist, from 0 to 1. */
  density: number
  /** Concepts without any relation. */
  orphanNodes: number
  /** Groups of concepts that nothing connects with each other. */
  components: number
  byType: Record<string, number>
}

export interface KnowledgeStatus {
  /** Null while the base holds no concept. */
  health: KnowledgeHealth | null
  /** Absent while the base doesn't exist. */
  meta?: { docs: KnowledgeDocument[]; nodes: number; edges: number; updatedAt: string }
  /** How many replies used the base, and how many found nothing in it. */
  stats: { hits: number; misses: number }
}

export const knowledgeStatus = route('/knowledge/status', Base).answers<KnowledgeStatus>()

const Document = v.variant('scope', [v.object({ ...thread, docKey: DocKey }), v.object({ ...project, docKey: DocKey })])

export const readAnalysis = route('/knowledge/doc', Document).answers<{ md: string; resumo: string }>()

/** Empties a knowledge base. A project itself stays. */
export const clearKnowledge = route('/knowledge/delete', Base).answers()
/** Empties the knowledge bases of all the caller's threads. */
export const clearThreadKnowledge = route('/knowledge/delete-threads').answers()

export const removeDocument = route('/knowledge/remove-doc', Document).answers()

/** Replaces a document's analysis by a text that a person wrote. Answers use it from then on. */
export const updateDocument = route('/knowledge/update-doc', {
  ...project,
  ...BaseHash,
  docKey: DocKey,
  md: v.pipe(
    v.string(),
    v.regex(/\S/, 'O conteúdo .md não pode ficar vazio.'),
    v.maxLength(200_000, 'O texto da análise é longo demais.'),
  ),
}).answers<SaveResult<{ md: string }>>()

/** The documents to copy; without it, all of them. */
const docKeys = v.optional(v.pipe(v.array(DocKey), v.maxLength(10_000)))

/** Copies a thread's knowledge into a project. `nodes` is the project's number of concepts afterwards. */
export const promoteKnowledge = route('/knowledge/promote', {
  projectId: ProjectId,
  threadId: v.number(),
  docKeys,
}).answers<{ nodes: number; aviso?: string }>()

/** Copies documents with their knowledge into a project. */
export const exportKnowledge = route('/knowledge/export', {
  fromScope: v.picklist(['thread', 'project']),
  fromThreadId: v.optional(v.number()),
  fromProjectId: v.optional(ProjectId),
  toProjectId: ProjectId,
  docKeys,
}).answers<{ nodes: number; edges: number; docs: number }>()

/** Copies a thread's knowledge to another thread. The first one keeps it. */
export const copyThreadKnowledge = route('/knowledge/transfer', {
  fromThreadId: v.number(),
  toThreadId: v.number(),
}).answers<{ nodes: number; edges: number }>()

/** Finds what a project knows about a question, as text for a model; empty if nothing. */
export const queryKnowledge = route('/knowledge/query', { ...project, query: exactText(1_000_000) }).answers<{
  texto: string
}>()

/** The concepts of one document and the relations between them. */
export interface KnowledgeGraph {
  nodes: { id: string; label: string; type: 'conceito' | 'pessoa' | 'processo' | 'produto' | 'tech'; summary: string }[]
  edges: { source: string; target: string; relation: string }[]
}

/** A line of the response while the work goes on. The last one is repeated every ten seconds, to keep the connection open. */
export interface UploadProgress {
  fase: 'abrindo' | 'texto' | 'conceitos' | 'resumo' | 'resumoFinal' | 'salvando'
  words?: number
  chars?: number
  /** How many parts are done, of how many. */
  feito?: number
  total?: number
  /** The estimated time left, in seconds. */
  etaSeg?: number
}

/** The last line of the response, unless the upload failed. */
export interface UploadResult {
  fim: true
  /** Identifies the document, and stays the same in every base that it is copied to. */
  key: string
  nodes: number
  edges: number
  resumo: string
  md: string
  visao: KnowledgeGraph
  scope: 'thread' | 'project' | 'chat'
  charsTotal: number
  /** Less than `charsTotal` if the document was too long, or a part failed. Searches find all of the text nevertheless. */
  charsAnalyzed: number
  /** Why a part of the file is neither analysed nor found by searches, such as the last rows of a long sheet; to be translated by `t`. */
  missing?: string
}

export type UploadLine = UploadProgress | UploadResult | ErrorBody

const isLocale = (name: string) => {
  try {
    return Intl.getCanonicalLocales(name).length > 0
  } catch {
    return false
  }
}

/**
 * Reads, analyses and stores a document or a web page; with the scope "chat" nothing is stored. The response is a stream of
 * `UploadLine`s, each a line of JSON. Closing the connection stops the work, unless it is being saved.
 */
export const uploadDocument = route('/knowledge/upload', {
  scope: v.picklist(['thread', 'project', 'chat']),
  threadId: v.optional(v.number()),
  projectId: v.optional(ProjectId),
  filename: v.pipe(v.string(), v.trim(), v.minLength(1), v.maxLength(300, 'O nome do arquivo é longo demais.')),
  mimeType: v.optional(exactText(200), ''),
  /** Either the document's bytes in base64, or in `url` the address of a page that the service fetches. */
  content: v.optional(v.string()),
  url: v.optional(exactText(4000)),
  /** The keys of documents that this one replaces, such as its older versions. */
  replaces: v.optional(v.pipe(v.array(DocKey), v.maxLength(1000))),
  /** The person's own instructions for analyses. */
  skillsTexto: v.optional(exactText(100_000)),
  /** The language in which people ask about the document. */
  lang: v.fallback(v.picklist(['pt', 'en', 'es', 'ru', 'zh']), 'pt'),
  /** The locale in which the numbers and dates of a workbook are read: 1.234 is another number in other countries. */
  locale: v.fallback(v.optional(v.pipe(v.string(), v.maxLength(100), v.check(isLocale)), 'pt-BR'), 'pt-BR'),
  /** A text to show people instead of the analysis, such as the transcript of a conversation. */
  docMd: v.optional(v.string()),
  /** The most parts of the text to analyse. */
  maxChunks: v.optional(v.pipe(v.number(), v.integer(), v.minValue(1))),
}).answers<UploadLine>()
