/** What a feature adds to another one's table when it loads: a screen, a settings tab, a kind of message. */
export interface Row {
  /** Unique in its table. */
  name: string
  /** Lower comes first. Equal ones are sorted by name, so that it never matters which feature loads first. */
  order?: number
}

export interface Table<T extends Row> {
  /** Sorted. */
  readonly rows: readonly T[]
  add(...rows: T[]): void
  get(name: string): T | undefined
}

const byOrder = (one: Row, other: Row) =>
  (one.order ?? 0) - (other.order ?? 0) || (one.name < other.name ? -1 : one.name > other.name ? 1 : 0)

/** Creates a table for features to fill. The module that owns it reads the rows. */
export const newTable = <T extends Row>(): Table<T> => {
  const rows: T[] = []
  return {
    rows,
    add(...added) {
      for (const row of added) {
        if (rows.some(({ name }) => name === row.name)) throw new Error(`The table has a row "${row.name}" already.`)
        rows.push(row)
      }
      rows.sort(byOrder)
    },
    get: name => rows.find(row => row.name === name),
  }
}

/** A row that draws something in the view of the table's owner. */
export interface Piece extends Row {
  view: () => unknown
}

export const pieces = ({ rows }: Table<Piece>) => rows.map(piece => piece.view())
