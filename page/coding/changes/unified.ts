/** A line of a diff. Only the text of the file is in `text`, without the sign before it. */
export interface DiffLine {
  kind: 'same' | 'added' | 'deleted'
  text: string
}

/** A stretch of a file that changed. */
export interface Hunk {
  /** Where it stands, as git says it; empty for a file that is new to git. */
  head: string
  lines: DiffLine[]
}

const KINDS: Record<string, DiffLine['kind']> = { '+': 'added', '-': 'deleted' }

/** Reads the diff of one file. Only what stands behind the names of both sides is about its text. */
export const readDiff = (diff: string): Hunk[] => {
  const lines = diff.replaceAll('\r\n', '\n').replace(/\n$/, '').split('\n')
  const hunks: Hunk[] = []
  const begins = lines.findIndex(line => line.startsWith('+++ ')) + 1
  for (const line of begins ? lines.slice(begins) : []) {
    if (line.startsWith('@@')) hunks.push({ head: line, lines: [] })
    // A remark on the file's last line.
    else if (!line.startsWith('\\')) {
      if (!hunks.length) hunks.push({ head: '', lines: [] })
      hunks.at(-1)!.lines.push({ kind: KINDS[line[0]] ?? 'same', text: line.slice(1) })
    }
  }
  return hunks
}

/** Whether git has nothing to say of the file but that it differs. */
export const isBinaryDiff = (diff: string) => /^Binary files .* differ$/m.test(diff.split('\n+++ ')[0])
