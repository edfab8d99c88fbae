import { html } from '../../kernel/markup'
import { whenNear } from '../../kernel/near'

const BLOCK = 40

/** The rows of a table that may have thousands: only those near the screen are drawn. */
export const longRows = <T>(all: T[], row: (one: T) => unknown) =>
  Array.from({ length: Math.ceil(all.length / BLOCK) }, (_, at) => {
    const some = all.slice(at * BLOCK, (at + 1) * BLOCK)
    return html`<tbody style="--rows: ${some.length}" ${whenNear(() => html`${some.map(row)}`, at === 0)}></tbody>`
  })
