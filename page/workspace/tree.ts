import type { WorkspaceEntry } from '../../common/desktop'
import { normalizedPath } from './paths'

interface WorkspaceTreeItem extends WorkspaceEntry {
  children: WorkspaceTreeItem[]
}

/** A visible row of the tree. Depth 0 is the top level. */
export type TreeRow = WorkspaceTreeItem & { depth: number }

const compare = new Intl.Collator().compare

const sort = (items: WorkspaceTreeItem[]) => {
  items.sort((one, other) => Number(other.isDirectory) - Number(one.isDirectory) || compare(one.name, other.name))
  for (const { children } of items) sort(children)
  return items
}

/** Arranges a folder's entries as a tree. An entry whose parent folder isn't listed is on the top level. */
export const buildWorkspaceTree = (root: string, entries: WorkspaceEntry[]): WorkspaceTreeItem[] => {
  const items = new Map<string, WorkspaceTreeItem>()
  for (const entry of entries) {
    const path = normalizedPath(entry.path || `${normalizedPath(root)}/${entry.name}`)
    items.set(path, { ...entry, path, children: [] })
  }
  const top: WorkspaceTreeItem[] = []
  for (const item of items.values()) {
    const folder = items.get(item.path.slice(0, item.path.lastIndexOf('/')))
    if (folder?.isDirectory) folder.children.push(item)
    else top.push(item)
  }
  return sort(top)
}

/** The visible rows: all except those in folded folders. */
export const flattenWorkspaceTree = (
  items: WorkspaceTreeItem[],
  expanded: Record<string, boolean>,
  depth = 0,
): TreeRow[] =>
  items.flatMap(item => [
    { ...item, depth },
    ...(expanded[item.path] === false ? [] : flattenWorkspaceTree(item.children, expanded, depth + 1)),
  ])
