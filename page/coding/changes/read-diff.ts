/** A line of a diff. `text` doesn't include the sign before it. */
export interface DiffLine {
  kind: 'same' | 'added' | 'deleted'
  text: string
}

/** A stretch of a file that changed. */
export interface Hunk {
  /** Its line that begins with `@@`; empty for a file that is new to git. */
  head: string
  lines: DiffLine[]
}

const KINDS: Record<string, DiffLine['kind']> = { '+': 'added', '-': 'deleted' }

/** Parses the diff of one file. The lines up to `+++` aren't about its text. */
export const readDiff = (diff: string): Hunk[] => {
  const lines = diff.replaceAll('\r\n', '\n').replace(/\n$/, '').split('\n')
  const hunks: Hunk[] = []
  const start = lines.findIndex(line => line.startsWith('+++ ')) + 1
  for (const line of start ? lines.slice(start) : []) {
    if (line.startsWith('@@')) hunks.push({ head: line, lines: [] })
    // Only "\ No newline at end of file" begins like this.
    else if (!line.startsWith('\\')) {
      if (!hunks.length) hunks.push({ head: '', lines: [] })
      hunks.at(-1)!.lines.push({ kind: KINDS[line[0]] ?? 'same', text: line.slice(1) })
    }
  }
  return hunks
}

/** Whether git only says that the file differs, as it does for binary files. */
export const isBinaryDiff = (diff: string) => /^Binary files .* differ$/m.test(diff.split('\n+++ ')[0])
