import { redraw } from '../../kernel/markup'
import type { CodeProjectState } from '../project'
import { codeJuntar, codeListarPasta } from './tree'

/** How many folders a search looks into, and at how many files it stops. */
const MAX_FOLDERS = 300
const MAX_FOUND = 400
/** The search begins after this pause in typing, in ms. */
const SEARCH_DELAY_MS = 250

/** A search among the names of a project's files. */
interface NameSearch {
  /** As it was typed. */
  texto: string
  /** The paths that match; null until the search is done. */
  achados: string[] | null
  /** Whether the search stopped before it had looked into all folders. */
  isCut: boolean
}

declare module '../project' {
  interface CodeProjectState {
    /** Absent while nothing is typed. A single letter is kept, but the tree still shows. */
    busca?: NameSearch
  }
}

/** Searches for files, upper levels first. `mayContinue` is asked after each folder, and can end the search. */
export const findByName = async (project: CodeProjectState, term: string, mayContinue: () => boolean) => {
  const folders = ['.']
  const found: string[] = []
  let searched = 0
  for (; searched < folders.length && searched < MAX_FOLDERS && found.length < MAX_FOUND; searched++) {
    const folder = folders[searched]
    // A folder that can't be read is skipped.
    for (const { dir, nome, isLink } of await codeListarPasta(project, folder).catch(() => [])) {
      if (isLink) continue
      if (dir) folders.push(codeJuntar(folder, nome))
      else if (nome.toLowerCase().includes(term)) found.push(codeJuntar(folder, nome))
    }
    if (!mayContinue()) break
  }
  return { achados: found, isCut: searched < folders.length }
}

let timer: ReturnType<typeof setTimeout> | undefined

/** Searches for files by name once at least two letters are typed. */
export const codeBuscarArvore = (project: CodeProjectState, texto: string) => {
  clearTimeout(timer)
  const term = texto.trim().toLowerCase()
  const search: NameSearch = { texto, achados: null, isCut: false }
  project.busca = texto ? search : undefined
  redraw()
  if (term.length < 2) return
  const isCurrent = () => project.busca === search
  timer = setTimeout(async () => {
    Object.assign(search, await findByName(project, term, isCurrent))
    if (isCurrent()) redraw()
  }, SEARCH_DELAY_MS)
}

/** Whether search results are shown in place of the tree. */
export const isSearching = ({ busca }: CodeProjectState) => !!busca && busca.texto.trim().length > 1
