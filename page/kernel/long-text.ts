import './long-text.css'
import { guard } from 'lit-html/directives/guard.js'
import { html } from './markup'

/** Characters that a browser lays out at once without anybody waiting for it. */
const SHORT = 8000
/** Whole lines of some 4,000 characters. Only a longer line is cut itself, and never within a character. */
const PIECES = /.{0,3999}\n|.{1,4000}/gsu

/** How many lines it takes, more or less. */
const rowsOf = (piece: string) => Math.ceil(piece.length / 100) + piece.split('\n').length - 1

/**
 * A text of any length and form, for a place that keeps its line breaks. Each piece is laid out when it comes into sight: a
 * browser can stand still for minutes over some hundred thousand letters without a space. Whoever copies them gets the text
 * as it is.
 */
export const longText = (text = '') =>
  text.length <= SHORT
    ? text
    : guard([text], () =>
        text.match(PIECES)!.map(piece => html`<span class="piece" style="--rows: ${rowsOf(piece)}">${piece}</span>`),
      )
