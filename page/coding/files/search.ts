import { redraw } from '../../kernel/markup'
import type { CodeProjectState } from '../project'
import { codeJuntar, codeListarPasta } from './tree'

/** How many folders a search looks into, and at how many files it stops. */
const MOST_FOLDERS = 300
const MOST_FOUND = 400
/** How long somebody may pause between two letters, in ms. */
const PAUSE = 250

/** What the person looks for among the names of a project's files. */
interface NameSearch {
  /** As it was typed. */
  texto: string
  /** The paths that have it; null while it looks. */
  achados: string[] | null
  /** There were more folders than it looks into. */
  isCut: boolean
}

declare module '../project' {
  interface CodeProjectState {
    /** Absent while the tree shows. */
    busca?: NameSearch
  }
}

/** Looks from the uppermost level down. Asked between two folders, `goesOn` may end it. */
export const findByName = async (project: CodeProjectState, term: string, goesOn: () => boolean) => {
  const folders = ['.']
  const found: string[] = []
  let looked = 0
  for (; looked < folders.length && looked < MOST_FOLDERS && found.length < MOST_FOUND; looked++) {
    const folder = folders[looked]
    // One that nobody may read holds nothing to find.
    for (const { dir, nome, isLink } of await codeListarPasta(project, folder).catch(() => [])) {
      if (isLink) continue
      if (dir) folders.push(codeJuntar(folder, nome))
      else if (nome.toLowerCase().includes(term)) found.push(codeJuntar(folder, nome))
    }
    if (!goesOn()) break
  }
  return { achados: found, isCut: looked < folders.length }
}

let timer: ReturnType<typeof setTimeout> | undefined

/** Looks for files by their names, from the second letter on. */
export const codeBuscarArvore = (project: CodeProjectState, texto: string) => {
  clearTimeout(timer)
  const term = texto.trim().toLowerCase()
  const search: NameSearch = { texto, achados: null, isCut: false }
  project.busca = texto ? search : undefined
  redraw()
  if (term.length < 2) return
  const goesOn = () => project.busca === search
  timer = setTimeout(async () => {
    Object.assign(search, await findByName(project, term, goesOn))
    if (goesOn()) redraw()
  }, PAUSE)
}

/** Whether its results stand in the place of the tree. */
export const isSearching = ({ busca }: CodeProjectState) => !!busca && busca.texto.trim().length > 1
