/** What a feature adds to somebody else's table when it loads: a screen, a settings tab, a kind of message. */
export interface Row {
  /** Nobody else in the table has it. */
  name: string
  /** Lower stands first. Rows of one order stand by their names, so that it never matters which feature loads first. */
  order?: number
}

export interface Table<T extends Row> {
  /** In their order. */
  readonly rows: readonly T[]
  add(...rows: T[]): void
  get(name: string): T | undefined
}

const before = (one: Row, other: Row) =>
  (one.order ?? 0) - (other.order ?? 0) || (one.name < other.name ? -1 : one.name > other.name ? 1 : 0)

/** A table of this owner's, which features fill. */
export const newTable = <T extends Row>(): Table<T> => {
  const rows: T[] = []
  return {
    rows,
    add(...more) {
      for (const row of more) {
        if (rows.some(({ name }) => name === row.name)) throw new Error(`The table has a row "${row.name}" already.`)
        rows.push(row)
      }
      rows.sort(before)
    },
    get: name => rows.find(row => row.name === name),
  }
}

/** A row that draws something into the owner's view. */
export interface Piece extends Row {
  view: () => unknown
}

export const pieces = ({ rows }: Table<Piece>) => rows.map(piece => piece.view())
