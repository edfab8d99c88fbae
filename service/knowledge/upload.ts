import { createHash } from 'node:crypto'
import { setTimeout as wait } from 'node:timers/promises'
import { type UploadLine, type UploadProgress, uploadDocument } from '../../common/knowledge'
import type { ValidBody } from '../../common/route'
import { Refusal } from '../api/refusal'
import { addRoute, asRefusal, type Backend, type Caller } from '../api/route'
import { memoryShare } from '../memory'
import { answerText, askForCompletion } from '../models/answer'
import { chosenModel } from '../models/choices'
import type { Models } from '../models/models'
import { askAndCount } from '../models/spending'
import { analyseDocument } from './analyse-document'
import type { AskModel } from './analysis'
import { addDocument, type BaseOwner, findDocument, type NewDocument, readDocument } from './documents'
import { extractText } from './extract-text'
import { mayChange, type Projects } from './projects'
import { fetchPage } from './web-page'

type Upload = ValidBody<typeof uploadDocument.body>

/** Bytes of a request: room for a document of 12 MB in base64. */
const MAX_BODY_BYTES = 20 * 1024 * 1024
/** Characters of an analysis that are kept for people to read. */
const MAX_MD_CHARS = 200_000
/**
 * The most uploads that an account can have running at a time, since each may take minutes. Each copy of the service counts its
 * own: this only protects its machine, while the use of models is limited for all copies together.
 */
const MAX_UPLOADS = 6
/** Milliseconds after which the latest progress is sent again, to keep the connection open. */
const KEEP_ALIVE_MS = 10_000

/** Retries twice, after a pause, if an API gets too many requests. */
const withRetries = async <Answer>(ask: () => Promise<Answer>, signal: AbortSignal): Promise<Answer> => {
  for (const delayMs of [3000, 12_000]) {
    try {
      return await ask()
    } catch (error) {
      if (!(error instanceof Refusal) || error.status !== 429) throw error
      await wait(delayMs, undefined, { signal })
    }
  }
  return ask()
}

/**
 * Returns a function that asks the model chosen for analyses, or else the default one. Returns "demonstration" if that is the
 * demonstration model.
 */
const modelForAnalysis = async ({ access }: Backend, models: Models, caller: Caller, signal: AbortSignal) => {
  const { api: chosenApi, choice } = await models.serving(caller, 'analise')
  if (!chosenApi) throw new Refusal(400, 'Nenhuma IA disponível para a análise. Adicione uma em Configurações → IA.')
  if (chosenApi.demonstration) return 'demonstration'
  const { id } = chosenApi.provider
  const model = chosenModel(chosenApi.provider, choice)
  const ask: AskModel = async messages => {
    // An analysis takes up to a hundred requests, and the API may be switched off at any of them. The service's own Ollama has no
    // switch, and seems to be gone whenever it is too busy to list its models.
    const api = id === 'ollama' ? chosenApi : await models.find(caller, id)
    if (!api) {
      throw new Refusal(409, 'Este modelo não está mais disponível. Confira a seleção de IA antes de enviar novamente.')
    }
    const request = () => askForCompletion(api, { temperature: 0.2, model, messages }, signal)
    const begin = (tokens: number) => access.countRequest(caller.member!, api.provider, 'step', tokens)
    return answerText(await askAndCount(begin, messages, signal, () => withRetries(request, signal)))
  }
  return ask
}

/** The key of a document, which is the same in every base. That of a web page is made from its address. */
const keyOf = (name: string, content: string | Uint8Array) =>
  createHash('sha256').update(`${name}\n`).update(content).digest('hex').slice(0, 32)

const notYours = () =>
  new Refusal(
    403,
    'Este documento já está na base, e só quem o adicionou ou um administrador da organização pode mudá-lo.',
  )

const analysisFailed = () =>
  new Refusal(
    424,
    'A maior parte da nova análise falhou, e a anterior continua na base. Tente de novo mais tarde ou com outra IA.',
  )

const encoder = new TextEncoder()

export const addUpload = (backend: Backend, projects: Projects, models: Models) => {
  const runningUploads = new Map<string, number>()

  const ownerOf = async (caller: Caller, { scope, threadId, projectId }: Upload): Promise<BaseOwner | null> => {
    if (scope === 'chat') return null
    if (scope === 'project') return projects.baseOf(caller, projectId ?? '')
    if (threadId === undefined) throw new Refusal(400, 'Selecione uma thread primeiro.')
    return `thread:${caller.uid}:${threadId}`
  }

  const addToBase = async (caller: Caller, owner: BaseOwner, document: NewDocument, replaces: string[] = []) => {
    const mayReplace = mayChange(caller, owner)
    const older = await Promise.all(replaces.map(key => findDocument(backend.store, owner, key)))
    const replaced = older.filter(one => !!one).filter(mayReplace)
    return addDocument(backend.store, owner, document, existing => !existing || mayReplace(existing), replaced)
  }

  const handleUpload = async (
    caller: Caller,
    upload: Upload,
    signal: AbortSignal,
    tell: (progress: UploadProgress) => void,
  ): Promise<UploadLine> => {
    const { scope, filename: name, mimeType, url, lang, skillsTexto, docMd, maxChunks, locale } = upload
    const model = await modelForAnalysis(backend, models, caller, signal)
    tell({ fase: 'abrindo' })
    const file = url
      ? await fetchPage(models.pages, url, signal)
      : { bytes: new Uint8Array(Buffer.from(upload.content ?? '', 'base64')), type: mimeType }
    // Frees the memory, since the analysis may take minutes.
    upload.content = undefined
    const size = file.bytes.length
    const key = url ? keyOf('', url) : keyOf(name, file.bytes)
    const base = await ownerOf(caller, upload)
    const existing = base && (await findDocument(backend.store, base, key))
    if (existing && !mayChange(caller, base)(existing)) throw notYours()
    const { passages, words, chars, missing } = await extractText({ name, url, locale, ...file }, signal)
    memoryShare.getStore()?.reset()
    tell({ fase: 'texto', words, chars })
    const analysis = await analyseDocument(name, passages, model, {
      lang,
      directives: skillsTexto,
      maxParts: maxChunks,
      signal,
      tell,
    })
    const { graph, resumo, charsTotal, charsAnalyzed } = analysis
    const md = (docMd ?? analysis.md).slice(0, MAX_MD_CHARS)
    // `analyseDocument` ignores a failure of the last summary, even if it comes from an abort.
    signal.throwIfAborted()
    // An analysis that mostly failed must not replace a better one of the same text.
    const oldVersion = existing && !url && analysis.isPoor && (await readDocument(backend.store, base, key))
    if (oldVersion && oldVersion.graph.nodes.length > graph.nodes.length) throw analysisFailed()
    tell({ fase: 'salvando' })
    // Checked again: the project may have been deleted meanwhile, or the person may have left its organisation.
    const latestCaller = { ...caller, member: await backend.members.get(caller.uid) }
    const owner = await ownerOf(latestCaller, upload)
    const document = { ...analysis, md, key, name, size, addedBy: caller.uid, date: Date.now() }
    const outcome = owner && (await addToBase(latestCaller, owner, document, upload.replaces))
    if (outcome === 'old') throw notYours()
    if (outcome === 'nothing') throw new Refusal(404, 'Esta base de conhecimento foi apagada.')
    const { nodes, edges } = graph
    return {
      fim: true,
      key,
      nodes: nodes.length,
      edges: edges.length,
      resumo,
      md,
      visao: graph,
      scope,
      charsTotal,
      charsAnalyzed,
      missing,
    }
  }

  addRoute(backend, uploadDocument, { limit: MAX_BODY_BYTES }, async (upload, caller) => {
    if (!upload.content && !upload.url) throw new Refusal(400, 'O arquivo está vazio.')
    await ownerOf(caller, upload)
    const running = runningUploads.get(caller.uid) ?? 0
    if (running >= MAX_UPLOADS)
      throw new Refusal(429, 'Outras análises suas ainda estão em andamento. Espere uma terminar.')
    runningUploads.set(caller.uid, running + 1)

    const stop = new AbortController()
    let isDisconnected = false
    let latest: UploadProgress = { fase: 'abrindo' }
    const lines = new ReadableStream({
      start(controller) {
        const write = (line: UploadLine) => {
          if (!isDisconnected) controller.enqueue(encoder.encode(`${JSON.stringify(line)}\n`))
        }
        const tell = (progress: UploadProgress) => write((latest = progress))
        const keepAlive = setInterval(() => write(latest), KEEP_ALIVE_MS)
        void handleUpload(caller, upload, stop.signal, tell)
          .then(write, error => {
            // After an abort, nobody reads the error.
            if (!stop.signal.aborted) write(asRefusal(error, uploadDocument.path).refused)
          })
          .finally(() => {
            clearInterval(keepAlive)
            // If one part failed, others may still be running.
            stop.abort()
            const stillRunning = runningUploads.get(caller.uid)! - 1
            if (stillRunning) runningUploads.set(caller.uid, stillRunning)
            else runningUploads.delete(caller.uid)
            if (!isDisconnected) controller.close()
          })
      },
      cancel() {
        isDisconnected = true
        if (latest.fase !== 'salvando') stop.abort()
      },
    })
    return new Response(lines, { headers: { 'Content-Type': 'application/x-ndjson; charset=utf-8' } })
  })
}
