import { longRows } from '../../kernel/long-lists'
import { html, nothing } from '../../kernel/markup'

/** A table that may have thousands of rows. `none` shows if there are no rows. */
export const longTable = <T>(
  look: string,
  head: unknown,
  all: T[],
  idOf: (one: T) => string,
  row: (one: T) => unknown,
  none: string,
) => html`
  <table class="console-table long-table ${look}">
    <thead><tr>${head}</tr></thead>
    ${longRows(all, idOf, row)}
  </table>
  ${all.length ? nothing : html`<p class="console-empty">${none}</p>`}`
