import { redraw } from '../../kernel/markup'
import { askEngine } from '../engine'
import { filesChange } from '../moments'
import type { CodeProjectState } from '../project'
import { codeNomeCurto } from '../recents'

/** Something in a project's folder. */
interface CodeTreeNode {
  dir: boolean
  nome: string
  /** The paths of what a folder holds, in their order; null until it was listed. A file has none. */
  filhos: string[] | null
  /** A folder that shows what it holds. */
  aberto: boolean
}

declare module '../project' {
  interface CodeProjectState {
    /** What is known of the folder, by the paths in it; "." is the folder itself. Absent before the first session. */
    arvoreNos?: Map<string, CodeTreeNode>
  }
}

export const codeJuntar = (folder: string, name: string) => (folder === '.' ? name : `${folder}/${name}`)

const compare = new Intl.Collator().compare

/** What a folder of a project holds: folders first, each kind by its names. */
export const codeListarPasta = async ({ pasta }: CodeProjectState, folder: string) => {
  const entries = await askEngine('GET /api/fs/list', { path: folder }, undefined, pasta)
  return entries
    .map(({ name, type, isLink }) => ({ dir: type === 'directory', nome: name, isLink }))
    .sort((one, other) => Number(other.dir) - Number(one.dir) || compare(one.nome, other.nome))
}

/** Reads a folder anew. One that can't be read stays as it was. */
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

/** Reads again every folder that was ever opened. */
export const codeAtualizarArvore = async (project: CodeProjectState) => {
  if (!project.arvoreNos) return codeArvoreIniciar(project)
  const listed = [...project.arvoreNos].filter(([, { dir, filhos }]) => dir && filhos)
  await Promise.all(listed.map(([path]) => codeArvoreCarregarFilhos(project, path)))
  redraw()
}

/** Opens or closes a folder. */
export const codeAlternarPasta = async (project: CodeProjectState, path: string) => {
  const node = project.arvoreNos!.get(path)
  // The tree has begun anew.
  if (!node) return
  node.aberto = !node.aberto
  redraw()
  if (node.filhos) return
  await codeArvoreCarregarFilhos(project, path)
  redraw()
}

/** A row of the tree as it shows; 1 is the level right below the project's folder. */
export interface TreeRow {
  alvo: string
  nivel: number
  node: CodeTreeNode
}

/** What shows: all but what lies in closed folders. */
export const treeRows = (nodes: Map<string, CodeTreeNode>, folder = '.', nivel = 1, rows: TreeRow[] = []) => {
  for (const alvo of nodes.get(folder)?.filhos ?? []) {
    const node = nodes.get(alvo)!
    rows.push({ alvo, nivel, node })
    if (node.aberto) treeRows(nodes, alvo, nivel + 1, rows)
  }
  return rows
}

filesChange.on(codeAtualizarArvore)
