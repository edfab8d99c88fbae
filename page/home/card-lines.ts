import type { ListedThread } from '../threads/cards'
import { folderById } from '../threads/folder'

/** What a card shows between its name and its footer. */
interface Lines {
  about: boolean
  /** Project, tags, a linked thread, and the people in its room. */
  filed: boolean
  seal: boolean
}

const linesNow = ({
  desc,
  folder,
  tags,
  kind,
  branchOf,
  privateBranch,
  coopRoom,
  coopMembers,
}: ListedThread): Lines => ({
  about: !!desc,
  filed: !!(tags.length || folderById(folder) || branchOf || privateBranch || coopRoom || coopMembers?.length),
  seal: !!branchOf && kind === 'cofre',
})

/** How many lines a card has beyond the first. The description and the rest only need one each if the card has both. */
const moreLines = ({ about, filed, seal }: Lines) => Number(about && filed) + Number(seal)

const drawn = new WeakMap<ListedThread, Lines>()

/** What a card shows. It stays the same while a button is pressed: a new line would move the button away from the pointer. */
export const linesOf = (thread: ListedThread): Lines => {
  const cached = drawn.get(thread)
  if (cached && document.getElementById('gridView')?.matches(':active')) return cached
  const lines = linesNow(thread)
  drawn.set(thread, lines)
  return lines
}

/** How many lines all rows of these cards have beyond one each, as style properties for one to four columns. */
const linesIn = (threads: ListedThread[]) => {
  const totals = [0, 0, 0, 0]
  const tallest = [0, 0, 0, 0]
  for (const [at, thread] of threads.entries()) {
    const more = moreLines(linesNow(thread))
    for (let column = 0; column < 4; column++) {
      if (at % (column + 1) === 0) tallest[column] = 0
      if (more <= tallest[column]) continue
      totals[column] += more - tallest[column]
      tallest[column] = more
    }
  }
  return totals.map((lines, column) => `--more-${column + 1}: ${lines}`).join('; ')
}

const counted = new WeakMap<ListedThread[], string>()

/**
 * Style properties that keep the height of cards which aren't drawn. They are cached by list: the grid makes a new one whenever
 * its threads may have changed.
 */
export const cardsHeightStyle = (threads: ListedThread[], hasTile: boolean) => {
  let lines = counted.get(threads)
  if (lines === undefined) counted.set(threads, (lines = linesIn(threads)))
  return `--cards: ${threads.length + Number(hasTile)}; ${lines}`
}
