import { createHash } from 'node:crypto'
import { setTimeout as wait } from 'node:timers/promises'
import { type UploadLine, type UploadProgress, uploadDocument } from '../../common/knowledge'
import type { Taken } from '../../common/route'
import { Refusal } from '../api/refusal'
import { asRefusal, type Backend, type Caller, post } from '../api/route'
import { answering } from '../memory'
import { askWhole, saidIn } from '../models/answer'
import { modelFor } from '../models/choices'
import type { Models } from '../models/offer'
import { spend } from '../models/spending'
import type { AskModel } from './analysis'
import { addDocument, type BaseOwner, findDocument, type NewDocument, readDocument } from './documents'
import { mayChange, type Projects } from './projects'
import { readText } from './reading'
import { study } from './study'
import { fetchPage } from './web-page'

type Upload = Taken<typeof uploadDocument.body>

/** Bytes of a request: room for a document of 12 MB in base64. */
const LIMIT = 20 * 1024 * 1024
/** Characters of an analysis that are kept for people to read. */
const LONGEST_MD = 200_000
/**
 * The most uploads that an account can have running at a time, since each may take minutes. Each copy of the service counts its
 * own: this only protects its machine, while the use of models is limited for all copies together.
 */
const MOST = 6
/** Milliseconds after which the latest progress is sent again, to keep the connection open. */
const PULSE = 10_000

/** Retries twice, after a pause, if an API gets too many requests. */
const patiently = async <Answer>(ask: () => Promise<Answer>, signal: AbortSignal): Promise<Answer> => {
  for (const pause of [3000, 12_000]) {
    try {
      return await ask()
    } catch (error) {
      if (!(error instanceof Refusal) || error.status !== 429) throw error
      await wait(pause, undefined, { signal })
    }
  }
  return ask()
}

/** Returns a function that asks the model chosen for analyses, or else the default one; "demonstration" if that is built in. */
const analystOf = async ({ access }: Backend, models: Models, caller: Caller, signal: AbortSignal) => {
  const { api, choice } = await models.serving(caller, 'analise')
  if (!api) throw new Refusal(400, 'Nenhuma IA disponível para a análise. Adicione uma em Configurações → IA.')
  if (api.demonstration) return 'demonstration'
  const model = modelFor(api.provider, choice)
  const ask: AskModel = async messages => {
    const read = () => askWhole(api, { temperature: 0.2, model, messages }, signal)
    const begin = (tokens: number) => access.begin(caller.member!, api.provider, 'step', tokens)
    return saidIn(await spend(begin, messages, signal, () => patiently(read, signal)))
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

const poorer = () =>
  new Refusal(
    424,
    'A maior parte da nova análise falhou, e a anterior continua na base. Tente de novo mais tarde ou com outra IA.',
  )

const encoder = new TextEncoder()

export const addUpload = (backend: Backend, projects: Projects, models: Models) => {
  const underWay = new Map<string, number>()

  const ownerOf = async (caller: Caller, { scope, threadId, projectId }: Upload): Promise<BaseOwner | null> => {
    if (scope === 'chat') return null
    if (scope === 'project') return projects.baseOf(caller, projectId ?? '')
    if (threadId === undefined) throw new Refusal(400, 'Selecione uma thread primeiro.')
    return `thread:${caller.uid}:${threadId}`
  }

  const put = async (caller: Caller, owner: BaseOwner, document: NewDocument, replaces: string[] = []) => {
    const isTheirs = mayChange(caller, owner)
    const older = await Promise.all(replaces.map(key => findDocument(backend.store, owner, key)))
    const replaced = older.filter(one => !!one).filter(isTheirs)
    return addDocument(backend.store, owner, document, there => !there || isTheirs(there), replaced)
  }

  const work = async (
    caller: Caller,
    upload: Upload,
    signal: AbortSignal,
    tell: (progress: UploadProgress) => void,
  ): Promise<UploadLine> => {
    const { scope, filename: name, mimeType, url, lang, skillsTexto, docMd, maxChunks } = upload
    const analyst = await analystOf(backend, models, caller, signal)
    tell({ fase: 'abrindo' })
    const file = url
      ? await fetchPage(models.pages, url, signal)
      : { bytes: new Uint8Array(Buffer.from(upload.content ?? '', 'base64')), type: mimeType }
    // Frees the memory, since the analysis may take minutes.
    upload.content = undefined
    const size = file.bytes.length
    const key = url ? keyOf('', url) : keyOf(name, file.bytes)
    const base = await ownerOf(caller, upload)
    const there = base && (await findDocument(backend.store, base, key))
    if (there && !mayChange(caller, base)(there)) throw notYours()
    const { passages, words, chars } = await readText({ name, url, ...file }, signal)
    answering.getStore()?.letGo()
    tell({ fase: 'texto', words, chars })
    const studied = await study(name, passages, analyst, {
      lang,
      directives: skillsTexto,
      maxParts: maxChunks,
      signal,
      tell,
    })
    const { graph, resumo, charsTotal, charsAnalyzed } = studied
    const md = (docMd ?? studied.md).slice(0, LONGEST_MD)
    // `study` ignores a failure of the last summary, even if it comes from an abort.
    signal.throwIfAborted()
    // An analysis that mostly failed must not replace a better one of the same text.
    const older = there && !url && studied.isPoor && (await readDocument(backend.store, base, key))
    if (older && older.graph.nodes.length > graph.nodes.length) throw poorer()
    tell({ fase: 'salvando' })
    // Checked again, since the project may have been deleted meanwhile, or the caller may have lost access to it.
    const owner = await ownerOf(caller, upload)
    const document = { ...studied, md, key, name, size, addedBy: caller.uid, date: Date.now() }
    const outcome = owner && (await put(caller, owner, document, upload.replaces))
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
    }
  }

  post(backend, uploadDocument, { limit: LIMIT }, async (upload, caller) => {
    if (!upload.content && !upload.url) throw new Refusal(400, 'O arquivo está vazio.')
    await ownerOf(caller, upload)
    const running = underWay.get(caller.uid) ?? 0
    if (running >= MOST) throw new Refusal(429, 'Outras análises suas ainda estão em andamento. Espere uma terminar.')
    underWay.set(caller.uid, running + 1)

    const stop = new AbortController()
    let gone = false
    let latest: UploadProgress = { fase: 'abrindo' }
    const lines = new ReadableStream({
      start(page) {
        const write = (line: UploadLine) => {
          if (!gone) page.enqueue(encoder.encode(`${JSON.stringify(line)}\n`))
        }
        const tell = (progress: UploadProgress) => write((latest = progress))
        const pulse = setInterval(() => write(latest), PULSE)
        void work(caller, upload, stop.signal, tell)
          .then(write, error => {
            // After an abort, nobody reads the error.
            if (!stop.signal.aborted) write(asRefusal(error, uploadDocument.path).refused)
          })
          .finally(() => {
            clearInterval(pulse)
            // If one part failed, others may still be running.
            stop.abort()
            const left = underWay.get(caller.uid)! - 1
            if (left) underWay.set(caller.uid, left)
            else underWay.delete(caller.uid)
            if (!gone) page.close()
          })
      },
      cancel() {
        gone = true
        if (latest.fase !== 'salvando') stop.abort()
      },
    })
    return new Response(lines, { headers: { 'Content-Type': 'application/x-ndjson; charset=utf-8' } })
  })
}
