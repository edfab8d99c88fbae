import { fillPlaces } from '../common/text'

type Row = Record<string, string>

const files = import.meta.glob<Row[]>('./**/words.json', { eager: true, import: 'default' })
const rows = new Map(
  Object.values(files)
    .flat()
    .map(row => [row.pt, row]),
)

/** Translates Portuguese texts for the program's own windows. The page itself translates the texts that it gets. */
export const translatorFor = (language: string) => (pt: string, values?: Record<string, unknown>) =>
  fillPlaces(rows.get(pt)?.[language.slice(0, 2)] ?? pt, values)
