import { Worker } from 'node:worker_threads'
import { untilAborted } from '../../../../common/delay'
import { IGNORED_FOLDERS } from '../../../files'
import { absolutePathIn, relativePathIn } from '../../project'
import { nativeTool, text } from './tool'

/** The limits of a search: occurrences, bytes of one file, milliseconds. */
const LIMITS = { hits: 200, size: 2 * 1024 * 1024, time: 30_000 }

interface SearchResult {
  hits: string[]
  files: number
  isOver: boolean
}

/** Runs in a worker, since reading many files would block the program. Only its source text gets there, so it imports nothing. */
const searchInWorker = () => {
  const { closeSync, openSync, readdirSync, readSync, statSync } = process.getBuiltinModule('node:fs')
  const { parentPort, workerData } = process.getBuiltinModule('node:worker_threads')
  const { root, from, pattern, ignored, most } = workerData
  const needle = pattern.toLowerCase()
  const until = Date.now() + most.time
  const result: SearchResult = { hits: [], files: 0, isOver: false }

  const buffer = Buffer.alloc(most.size + 1)
  // ASCII is the same in Latin-1 and UTF-8, and Latin-1 is decoded much faster.
  const isPlain = /^[\x20-\x7e]*$/.test(needle)
  const searchFile = (absolutePath: string, path: string) => {
    result.files++
    const file = openSync(absolutePath, 'r')
    const length = readSync(file, buffer)
    closeSync(file)
    if (length > most.size) return
    const isThere = buffer
      .toString(isPlain ? 'latin1' : 'utf8', 0, length)
      .toLowerCase()
      .includes(needle)
    if (!isThere || buffer.subarray(0, length).includes(0)) return
    for (const [at, line] of buffer.toString('utf8', 0, length).split('\n').entries()) {
      if (!line.toLowerCase().includes(needle)) continue
      result.hits.push(`${path}:${at + 1}: ${line.trim().slice(0, 160)}`)
      if (result.hits.length === most.hits) return
    }
  }
  const walk = (folder: string, path: string) => {
    for (const entry of readdirSync(folder, { withFileTypes: true })) {
      result.isOver ||= Date.now() > until
      if (result.isOver || result.hits.length === most.hits) return
      const [absolutePath, name] = [`${folder}/${entry.name}`, path + entry.name]
      try {
        if (entry.isFile()) searchFile(absolutePath, name)
        else if (entry.isDirectory() && !ignored.includes(entry.name)) walk(absolutePath, `${name}/`)
      } catch {
        // A file may be unreadable, or deleted meanwhile. The search goes on with the others.
      }
    }
  }
  if (statSync(root).isFile()) searchFile(root, from)
  else walk(root, from && `${from}/`)
  parentPort!.postMessage(result)
}

const search = (query: object, signal: AbortSignal) => {
  const workerData = { ...query, ignored: IGNORED_FOLDERS, most: LIMITS }
  const worker = new Worker(`(${searchInWorker})()`, { eval: true, workerData })
  const found = new Promise<SearchResult>((done, fail) => worker.once('message', done).once('error', fail))
  return untilAborted(found, signal).finally(() => worker.terminate())
}

export const searchInFiles = nativeTool<{ pattern: string; path?: string }>({
  name: 'search_files',
  plugin: 'file-tools',
  description:
    'Busca um texto no conteúdo dos arquivos do projeto (case-insensitive). Devolve até 200 ocorrências como caminho:linha: trecho.',
  required: { pattern: text('Texto a procurar') },
  optional: { path: text('Subpasta onde buscar (opcional)') },
  async run({ pattern, path }, { session, signal }) {
    if (!pattern) throw new Error('pattern vazio.')
    const root = absolutePathIn(session.dir, path)
    const { hits, files, isOver } = await search({ root, from: relativePathIn(session.dir, root), pattern }, signal)
    return [
      hits.join('\n') || `Nenhuma ocorrência de "${pattern}".`,
      ...(hits.length === LIMITS.hits ? [`[busca limitada a ${LIMITS.hits} ocorrências]`] : []),
      ...(isOver ? [`[busca encerrada depois de ${files} arquivos: procure numa subpasta]`] : []),
    ].join('\n')
  },
})
