import { jsonIn } from '../../common/json'
import type { KnowledgeGraph, UploadProgress } from '../../common/knowledge'
import { askPlainly } from '../chat/client'
import { requestFor } from '../chat/request'
import { readFileContent } from '../documents/extract'
import { translatedError } from '../kernel/language'
import type { Thread } from '../threads/thread'
import { knowledgeId } from './bases'
import { knowledgeSave } from './device-graph'

/** Characters that a small model reads at once, and how many such parts of a document it reads. */
const PART_CHARS = 2000
const MAX_PARTS = 15
/** How long a model may think about one part, in ms. */
const PART_TIMEOUT_MS = 600_000

/** Where to cut a text that is too long: after a line, a sentence or a word, if possible. */
const cutIn = (text: string, maxChars: number) =>
  Math.max(
    ...['\n', '. ', ' '].map(mark => text.lastIndexOf(mark, maxChars - 1) + 1).filter(at => at > maxChars / 2),
    0,
  ) || maxChars

/** Splits a text into parts of at most `maxChars` characters, between paragraphs if possible. */
export const knowledgeChunkText = (text: string, maxChars = PART_CHARS): string[] => {
  const parts: string[] = []
  let part = ''
  for (let paragraph of text.replace(/\r\n?/g, '\n').split(/\n{2,}/)) {
    if (part && part.length + 2 + paragraph.length > maxChars) {
      parts.push(part)
      part = ''
    }
    while (paragraph.length > maxChars) {
      const end = cutIn(paragraph, maxChars)
      parts.push(paragraph.slice(0, end))
      paragraph = paragraph.slice(end)
    }
    part = part ? `${part}\n\n${paragraph}` : paragraph
  }
  return [...parts, part].map(one => one.trim()).filter(Boolean)
}

const question = (
  text: string,
) => `Analise o texto abaixo e extraia todas as entidades (conceitos, pessoas, processos, produtos, tecnologias) e as relações entre elas.

Responda SOMENTE com JSON válido, sem markdown, neste formato:
{"nodes":[{"id":"slug-unico","label":"Nome","type":"conceito|pessoa|processo|produto|tech","summary":"uma frase"}],"edges":[{"source":"slug","target":"slug","relation":"verbo curto"}]}

Texto:
${text}`

const isText = (value: unknown) => typeof value === 'string' && !!value

/**
 * Reads a graph from a model's answer, without entries that lack fields. Null if the answer has no list of nodes. Some models
 * number the concepts, from 1 in each answer: there the label becomes the id, or those of several answers would get mixed up.
 */
export const readGraph = (answer: string): KnowledgeGraph | null => {
  const { nodes, edges } = jsonIn(answer) ?? {}
  if (!Array.isArray(nodes)) return null
  const labels = new Map(nodes.flatMap(node => (/^\d+$/.test(node?.id) ? [[`${node.id}`, node.label]] : [])))
  const idOf = (id: unknown) => labels.get(`${id}`) ?? id
  return {
    nodes: nodes.map(node => ({ ...node, id: idOf(node?.id) })).filter(({ id, label }) => isText(id) && isText(label)),
    edges: (Array.isArray(edges) ? edges : [])
      .map(edge => ({ ...edge, source: idOf(edge?.source), target: idOf(edge?.target) }))
      .filter(({ source, target }) => isText(source) && isText(target)),
  }
}

const edgeKey = ({ source, target, relation }: KnowledgeGraph['edges'][number]) => `${source}|${target}|${relation}`

/** Merges graphs. If several have the same concept, the first one's version stays. */
export const mergeGraphs = (...graphs: KnowledgeGraph[]): KnowledgeGraph => {
  const nodes = new Map<string, KnowledgeGraph['nodes'][number]>()
  const edges = new Map<string, KnowledgeGraph['edges'][number]>()
  for (const graph of graphs) {
    for (const node of graph.nodes) if (!nodes.has(node.id)) nodes.set(node.id, node)
    for (const edge of graph.edges) if (!edges.has(edgeKey(edge))) edges.set(edgeKey(edge), edge)
  }
  return { nodes: [...nodes.values()], edges: [...edges.values()] }
}

/** Has the person's own model server analyse a document, and adds the result to the thread's graph on this device. */
export const analyseOnDevice = async (
  thread: Thread,
  file: File,
  { signal, onProgress }: { signal: AbortSignal; onProgress: (progress: UploadProgress) => void },
) => {
  onProgress({ fase: 'abrindo' })
  const { text, reason } = await readFileContent(file, { signal })
  if (!text?.trim()) throw translatedError(reason ?? 'Não foi possível extrair texto do arquivo.')
  const parts = knowledgeChunkText(text)
  const request = { ...requestFor(thread), temperature: 0.1 }
  const graphs: KnowledgeGraph[] = []
  let charsRead = 0
  for (const [at, part] of parts.slice(0, MAX_PARTS).entries()) {
    onProgress({ fase: 'conceitos', feito: at + 1, total: parts.length })
    const signalOrTimeout = AbortSignal.any([signal, AbortSignal.timeout(PART_TIMEOUT_MS)])
    const graph = readGraph(await askPlainly([{ role: 'user', content: question(part) }], request, signalOrTimeout))
    if (!graph) continue
    graphs.push(graph)
    charsRead += part.length
  }
  if (!graphs.length) {
    throw translatedError('O modelo do seu servidor local não conseguiu analisar este texto. Tente com outro modelo.')
  }
  onProgress({ fase: 'salvando' })
  const threadId = knowledgeId(thread)
  const updatedAt = new Date().toISOString()
  const { nodes, edges } = await knowledgeSave(threadId, stored => ({
    threadId,
    ...mergeGraphs(...(stored ? [stored] : []), ...graphs),
    docs: [...(stored?.docs ?? []), { name: file.name, date: updatedAt, size: file.size }],
    updatedAt,
  }))
  const charsTotal = parts.reduce((sum, part) => sum + part.length, 0)
  return { nodes: nodes.length, edges: edges.length, scope: 'thread' as const, charsTotal, charsAnalyzed: charsRead }
}
