import type { Listed } from '../threads/cards'
import { folderById } from '../threads/folder'

/** What stands between a card's name and its foot. */
interface Lines {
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
const moreLines = ({ about, filed, seal }: Lines) => Number(about && filed) + Number(seal)

const drawn = new WeakMap<Listed, Lines>()

/** While a button is pressed they stay as they are: a new line would take the button from under the pointer. */
export const linesOf = (thread: Listed): Lines => {
  const known = drawn.get(thread)
  if (known && document.getElementById('gridView')?.matches(':active')) return known
  const lines = linesNow(thread)
  drawn.set(thread, lines)
  return lines
}

/** By how many lines all rows of these cards together are higher than the lowest card, as a style for one to four columns. */
const linesIn = (threads: Listed[]) => {
  const all = [0, 0, 0, 0]
  const row = [0, 0, 0, 0]
  for (const [at, thread] of threads.entries()) {
    const more = moreLines(linesNow(thread))
    for (let column = 0; column < 4; column++) {
      if (at % (column + 1) === 0) row[column] = 0
      if (more <= row[column]) continue
      all[column] += more - row[column]
      row[column] = more
    }
  }
  return all.map((lines, column) => `--more-${column + 1}: ${lines}`).join('; ')
}

const counted = new WeakMap<Listed[], string>()

/**
 * What gives cards that aren't drawn the room that they take, as a style. It is worked out once a list: the grid makes new
 * ones when its threads may have changed.
 */
export const roomFor = (threads: Listed[], hasTile: boolean) => {
  let lines = counted.get(threads)
  if (lines === undefined) counted.set(threads, (lines = linesIn(threads)))
  return `--cards: ${threads.length + Number(hasTile)}; ${lines}`
}
