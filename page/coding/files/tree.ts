import { redraw } from '../../kernel/markup'
import { askEngine } from '../engine'
import type { CodeProjectState } from '../project'
import { filesChange } from '../project-events'
import { codeNomeCurto } from '../recent-folders'

/** A file or folder in a project. */
interface CodeTreeNode {
  dir: boolean
  nome: string
  /** The sorted paths of a folder's entries; null for a file, and until the folder was listed. */
  filhos: string[] | null
  /** Whether the folder is unfolded. */
  aberto: boolean
}

declare module '../project' {
  interface CodeProjectState {
    /** What was read of the project's folder so far, by path; "." is the folder itself. Absent until it is first read. */
    arvoreNos?: Map<string, CodeTreeNode>
  }
}

export const codeJuntar = (folder: string, name: string) => (folder === '.' ? name : `${folder}/${name}`)

const compare = new Intl.Collator().compare

/** Lists a folder of a project: folders first, each kind sorted by name. */
export const codeListarPasta = async ({ pasta }: CodeProjectState, folder: string) => {
  const entries = await askEngine('GET /api/fs/list', { path: folder }, undefined, pasta)
  return entries
    .map(({ name, type, isLink }) => ({ dir: type === 'directory', nome: name, isLink }))
    .sort((one, other) => Number(other.dir) - Number(one.dir) || compare(one.nome, other.nome))
}

/** Lists a folder again. If that fails, its known entries stay. */
const codeArvoreCarregarFilhos = async (project: CodeProjectState, folder: string) => {
  const nodes = project.arvoreNos!
  const node = nodes.get(folder)!
  const entries = await codeListarPasta(project, folder).catch(() => null)
  if (!entries) {
    node.filhos ??= []
    return
  }
  node.filhos = entries.map(({ dir, nome }) => {
    const path = codeJuntar(folder, nome)
    if (nodes.get(path)?.dir !== dir) nodes.set(path, { dir, nome, filhos: null, aberto: false })
    return path
  })
}

const codeArvoreIniciar = async (project: CodeProjectState) => {
  const root = { dir: true, nome: codeNomeCurto(project.pasta), filhos: null, aberto: true }
  project.arvoreNos = new Map([['.', root]])
  await codeArvoreCarregarFilhos(project, '.')
  redraw()
}

/** Lists all folders again that were ever unfolded. */
export const codeAtualizarArvore = async (project: CodeProjectState) => {
  if (!project.arvoreNos) return codeArvoreIniciar(project)
  const listed = [...project.arvoreNos].filter(([, { dir, filhos }]) => dir && filhos)
  await Promise.all(listed.map(([path]) => codeArvoreCarregarFilhos(project, path)))
  redraw()
}

/** Opens or closes a folder. */
export const codeAlternarPasta = async (project: CodeProjectState, path: string) => {
  const node = project.arvoreNos!.get(path)
  // The tree was reset meanwhile, and doesn't have this folder yet.
  if (!node) return
  node.aberto = !node.aberto
  redraw()
  if (node.filhos) return
  await codeArvoreCarregarFilhos(project, path)
  redraw()
}

/** A visible row of the tree. Level 1 is right below the project's folder. */
export interface TreeRow {
  alvo: string
  nivel: number
  node: CodeTreeNode
}

/** The visible rows: all except those in folded folders. */
export const treeRows = (nodes: Map<string, CodeTreeNode>, folder = '.', nivel = 1, rows: TreeRow[] = []) => {
  for (const alvo of nodes.get(folder)?.filhos ?? []) {
    const node = nodes.get(alvo)!
    rows.push({ alvo, nivel, node })
    if (node.aberto) treeRows(nodes, alvo, nivel + 1, rows)
  }
  return rows
}

filesChange.on(codeAtualizarArvore)
