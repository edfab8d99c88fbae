import * as v from 'valibot'
import { exactText, From } from './field'
import { type Refused, route } from './route'
import type { Saved } from './saved'

const ProjectId = exactText(60)
const DocKey = exactText(100)

/** A knowledge base that an organisation shares, or that one person keeps. */
export interface KnowledgeProject {
  id: string
  name: string
  /** Nobody but this person has it, whether they belong to an organisation or not. */
  isOwn: boolean
}

export const listProjects = route('/projects/list').answers<{
  projects: KnowledgeProject[]
  /** Whose new ones are: the organisation's or the person's own. */
  scope: 'org' | 'user'
  /** Whether this person may create, rename, clear and delete them. */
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
/** The project goes, with all that it knows. */
export const deleteProject = route('/projects/delete', { projectId: ProjectId }).answers()

/** The base of one thread, by the id that the thread was created with, or that of a project. */
const thread = { scope: v.literal('thread'), threadId: v.number() }
const project = { scope: v.literal('project'), projectId: ProjectId }
const Base = v.variant('scope', [v.object(thread), v.object(project)])
export type KnowledgeBase = v.InferOutput<typeof Base>

export interface KnowledgeDocument {
  name: string
  key: string
  /** Bytes. */
  size: number
  /** When it was added, as ISO 8601 text. */
  date: string
  /** The structured analysis, and the summary in prose; both Markdown. A large base tells them by `readAnalysis` alone. */
  md?: string
  resumo?: string
  /** Whether there is a summary, also where a large base doesn't tell it. */
  isLearnt: boolean
  /** Whether this person may remove it and rewrite its analysis. */
  canChange: boolean
}

export interface KnowledgeHealth {
  /** Concepts, and the relations between them. */
  nodes: number
  edges: number
  /** The part of all possible connections that exist, from 0 to 1. */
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
  /** Replies that drew on the base, and those that found nothing in it. */
  stats: { hits: number; misses: number }
}

export const knowledgeStatus = route('/knowledge/status', Base).answers<KnowledgeStatus>()

const Document = v.variant('scope', [v.object({ ...thread, docKey: DocKey }), v.object({ ...project, docKey: DocKey })])

/** What a document's analysis says, for a status that came without it. */
export const readAnalysis = route('/knowledge/doc', Document).answers<{ md: string; resumo: string }>()

/** Everything that the base knows goes; a project itself stays. */
export const clearKnowledge = route('/knowledge/delete', Base).answers()
/** The same for each thread of the person who asks. */
export const clearThreads = route('/knowledge/delete-threads').answers()

export const removeDocument = route('/knowledge/remove-doc', Document).answers()

/** Puts a text that a person wrote in the place of a document's analysis. Answers draw on it from then on. */
export const updateDocument = route('/knowledge/update-doc', {
  ...project,
  ...From,
  docKey: DocKey,
  md: v.pipe(
    v.string(),
    v.regex(/\S/, 'O conteúdo .md não pode ficar vazio.'),
    v.maxLength(200_000, 'O texto da análise é longo demais.'),
  ),
}).answers<Saved<{ md: string }>>()

/** Shares what a thread knows with a project. `nodes` counts the project's concepts afterwards. */
export const promoteKnowledge = route('/knowledge/promote', { projectId: ProjectId, threadId: v.number() }).answers<{
  nodes: number
  aviso?: string
}>()

/** Copies documents with their knowledge into a project: those with the given keys, or all of them. */
export const exportKnowledge = route('/knowledge/export', {
  fromScope: v.picklist(['thread', 'project']),
  fromThreadId: v.optional(v.number()),
  fromProjectId: v.optional(ProjectId),
  toProjectId: ProjectId,
  docKeys: v.optional(v.pipe(v.array(DocKey), v.maxLength(10_000))),
}).answers<{ nodes: number; edges: number; docs: number }>()

export const transferKnowledge = route('/knowledge/transfer', {
  fromThreadId: v.number(),
  toThreadId: v.number(),
}).answers<{ nodes: number; edges: number }>()

/** What a project knows about a question, as text for a model; empty when nothing. */
export const queryKnowledge = route('/knowledge/query', { ...project, query: exactText(1_000_000) }).answers<{
  texto: string
}>()

/** The concepts that one document speaks of, and how they hang together. */
export interface KnowledgeGraph {
  nodes: { id: string; label: string; type: 'conceito' | 'pessoa' | 'processo' | 'produto' | 'tech'; summary: string }[]
  edges: { source: string; target: string; relation: string }[]
}

/** A line of the answer while the work goes on. The last one is told again every ten seconds, as a sign of life. */
export interface UploadProgress {
  fase: 'abrindo' | 'texto' | 'conceitos' | 'resumo' | 'resumoFinal' | 'salvando'
  words?: number
  chars?: number
  /** Parts done, of all. */
  feito?: number
  total?: number
  /** Seconds that it may still take. */
  etaSeg?: number
}

/** The last line, once the document is in its base. */
export interface UploadResult {
  fim: true
  /** The document's own in every base. */
  key: string
  nodes: number
  edges: number
  resumo: string
  md: string
  visao: KnowledgeGraph
  scope: 'thread' | 'project' | 'chat'
  charsTotal: number
  /** Less than `charsTotal` when parts were left out of the analysis. The whole text can be found all the same. */
  charsAnalyzed: number
}

export type UploadLine = UploadProgress | UploadResult | Refused

/**
 * Reads and analyses a document or a web page, and keeps what it learnt; with the scope "chat" nothing is kept. Answers with
 * one `UploadLine` after the other, each a line of JSON. Hanging up stops the work, unless it is being saved.
 */
export const uploadDocument = route('/knowledge/upload', {
  scope: v.picklist(['thread', 'project', 'chat']),
  threadId: v.optional(v.number()),
  projectId: v.optional(ProjectId),
  filename: v.pipe(v.string(), v.trim(), v.minLength(1), v.maxLength(300, 'O nome do arquivo é longo demais.')),
  mimeType: v.optional(exactText(200), ''),
  /** The document's bytes in base64, or the address of a page that the service fetches itself. */
  content: v.optional(v.string()),
  url: v.optional(exactText(4000)),
  /** The keys of documents in whose place it comes, such as older versions of it. */
  replaces: v.optional(v.pipe(v.array(DocKey), v.maxLength(1000))),
  /** What the person's own directives say about analyses. */
  skillsTexto: v.optional(exactText(100_000)),
  /** The language that people ask in. */
  lang: v.fallback(v.picklist(['pt', 'en', 'es', 'ru', 'zh']), 'pt'),
  /** Stands in for the analysis that people read, such as the transcript of a conversation. */
  docMd: v.optional(v.string()),
  /** The most parts of the text that are analysed. */
  maxChunks: v.optional(v.pipe(v.number(), v.integer(), v.minValue(1))),
}).answers<UploadLine>()
