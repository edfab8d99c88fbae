import { filled } from '../common/text'

type Row = Record<string, string>

const files = import.meta.glob<Row[]>('./**/words.json', { eager: true, import: 'default' })
const rows = new Map(
  Object.values(files)
    .flat()
    .map(row => [row.pt, row]),
)

/** What to show for a Portuguese text in a window of the program's own; the page translates what it gets by itself. */
export const translated = (language: string) => (pt: string, values?: Record<string, unknown>) =>
  filled(rows.get(pt)?.[language.slice(0, 2)] ?? pt, values)
