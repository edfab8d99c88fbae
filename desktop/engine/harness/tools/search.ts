import { Worker } from 'node:worker_threads'
import { orStopped } from '../../../../common/pause'
import { IGNORED } from '../../../files'
import { pathIn, placeIn } from '../../project'
import { nativeTool, text } from './tool'

/** The limits of a search: occurrences, bytes of one file, milliseconds. */
const MOST = { hits: 200, size: 2 * 1024 * 1024, time: 30_000 }

interface Found {
  hits: string[]
  files: number
  isOver: boolean
}

/** Runs in a worker, since reading many files would block the program. Only its source text gets there, so it imports nothing. */
const searchFiles = () => {
  const { closeSync, openSync, readdirSync, readSync, statSync } = process.getBuiltinModule('node:fs')
  const { parentPort, workerData } = process.getBuiltinModule('node:worker_threads')
  const { root, from, pattern, ignored, most } = workerData
  const needle = pattern.toLowerCase()
  const until = Date.now() + most.time
  const found: Found = { hits: [], files: 0, isOver: false }

  const buffer = Buffer.alloc(most.size + 1)
  // ASCII is the same in Latin-1 and UTF-8, and Latin-1 is decoded much faster.
  const isPlain = /^[\x20-\x7e]*$/.test(needle)
  const look = (place: string, path: string) => {
    found.files++
    const file = openSync(place, 'r')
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
      found.hits.push(`${path}:${at + 1}: ${line.trim().slice(0, 160)}`)
      if (found.hits.length === most.hits) return
    }
  }
  const walk = (folder: string, path: string) => {
    for (const entry of readdirSync(folder, { withFileTypes: true })) {
      found.isOver ||= Date.now() > until
      if (found.isOver || found.hits.length === most.hits) return
      const [place, name] = [`${folder}/${entry.name}`, path + entry.name]
      try {
        if (entry.isFile()) look(place, name)
        else if (entry.isDirectory() && !ignored.includes(entry.name)) walk(place, `${name}/`)
      } catch {
        // A file may be unreadable, or deleted meanwhile. The search goes on with the others.
      }
    }
  }
  if (statSync(root).isFile()) look(root, from)
  else walk(root, from && `${from}/`)
  parentPort!.postMessage(found)
}

const search = (asked: object, signal: AbortSignal) => {
  const workerData = { ...asked, ignored: IGNORED, most: MOST }
  const worker = new Worker(`(${searchFiles})()`, { eval: true, workerData })
  const found = new Promise<Found>((done, fail) => worker.once('message', done).once('error', fail))
  return orStopped(found, signal).finally(() => worker.terminate())
}

export const searchInFiles = nativeTool<{ pattern: string; path?: string }>({
  name: 'search_files',
  plugin: 'file-tools',
  description:
    'Busca um texto no conteúdo dos arquivos do projeto (case-insensitive). Devolve até 200 ocorrências como caminho:linha: trecho.',
  needs: { pattern: text('Texto a procurar') },
  takes: { path: text('Subpasta onde buscar (opcional)') },
  async run({ pattern, path }, { session, signal }) {
    if (!pattern) throw new Error('pattern vazio.')
    const root = placeIn(session.dir, path)
    const { hits, files, isOver } = await search({ root, from: pathIn(session.dir, root), pattern }, signal)
    return [
      hits.join('\n') || `Nenhuma ocorrência de "${pattern}".`,
      ...(hits.length === MOST.hits ? [`[busca limitada a ${MOST.hits} ocorrências]`] : []),
      ...(isOver ? [`[busca encerrada depois de ${files} arquivos: procure numa subpasta]`] : []),
    ].join('\n')
  },
})
