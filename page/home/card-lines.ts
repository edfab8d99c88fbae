import type { Listed } from '../threads/cards'
import { folderById } from '../threads/folder'

/** What stands between a card's name and its foot. */
export interface Lines {
  about: boolean
  /** Project, tags, the other side of a pair, and who works on it together. */
  filed: boolean
  seal: boolean
}

const linesNow = ({ desc, folder, tags, kind, branchOf, privateBranch, coopRoom, coopMembers }: Listed): Lines => ({
  about: !!desc,
  filed: !!(tags.length || folderById(folder) || branchOf || privateBranch || coopRoom || coopMembers?.length),
  seal: !!branchOf && kind === 'cofre',
})

/** Description and the rest have a line each when there are both; otherwise one line has room for what may still come. */
export const moreLines = ({ about, filed, seal }: Lines) => Number(about && filed) + Number(seal)

const drawn = new WeakMap<Listed, Lines>()

/** While a button is pressed they stay as they are: a new line would take the button from under the pointer. */
export const linesOf = (thread: Listed): Lines => {
  const known = drawn.get(thread)
  if (known && document.querySelector('.grid-view:active')) return known
  const lines = linesNow(thread)
  drawn.set(thread, lines)
  return lines
}

/**
 * What gives cards that aren't drawn the room that they take, as a style: how many there are, and by how many lines all rows
 * together are higher than the lowest card, in one to four columns.
 */
export const roomFor = (threads: Listed[], hasTile: boolean) => {
  const more = threads.map(thread => moreLines(linesNow(thread)))
  const inColumns = (columns: number) => {
    let all = 0
    for (let at = 0; at < more.length; at += columns) all += Math.max(...more.slice(at, at + columns))
    return all
  }
  const all = [1, 2, 3, 4].map(columns => `--more-${columns}: ${inColumns(columns)}`)
  return `--cards: ${threads.length + Number(hasTile)}; ${all.join('; ')}`
}
