import type { WorkspaceEntry } from '../../common/desktop'
import { tidy } from './paths'

interface WorkspaceTreeItem extends WorkspaceEntry {
  children: WorkspaceTreeItem[]
}

/** A row of the tree as it shows; 0 is the uppermost level. */
export type TreeRow = WorkspaceTreeItem & { depth: number }

const compare = new Intl.Collator().compare

const sort = (items: WorkspaceTreeItem[]) => {
  items.sort((one, other) => Number(other.isDirectory) - Number(one.isDirectory) || compare(one.name, other.name))
  for (const { children } of items) sort(children)
  return items
}

/** The folder's entries as a tree. Whatever has no folder among them stands on the uppermost level. */
export const buildWorkspaceTree = (root: string, entries: WorkspaceEntry[]): WorkspaceTreeItem[] => {
  const items = new Map<string, WorkspaceTreeItem>()
  for (const entry of entries) {
    const path = tidy(entry.path || `${tidy(root)}/${entry.name}`)
    items.set(path, { ...entry, path, children: [] })
  }
  const top: WorkspaceTreeItem[] = []
  for (const item of items.values()) {
    const above = items.get(item.path.slice(0, item.path.lastIndexOf('/')))
    if (above?.isDirectory) above.children.push(item)
    else top.push(item)
  }
  return sort(top)
}

/** The rows that show: all but those in folded folders. */
export const flattenWorkspaceTree = (
  items: WorkspaceTreeItem[],
  expanded: Record<string, boolean>,
  depth = 0,
): TreeRow[] =>
  items.flatMap(item => [
    { ...item, depth },
    ...(expanded[item.path] === false ? [] : flattenWorkspaceTree(item.children, expanded, depth + 1)),
  ])
