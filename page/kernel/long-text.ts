import './long-text.css'
import { guard } from 'lit-html/directives/guard.js'
import { html } from './markup'

/** The number of characters that a browser lays out without a noticeable delay. */
const MAX_UNSPLIT_CHARS = 8000
/** Pieces of whole lines, up to 4,000 characters together. Only a longer line is split, and never within a character. */
const PIECES = /.{0,3999}\n|.{1,4000}/gsu

/** Roughly the number of lines that a piece takes up. */
const rowsOf = (piece: string) => Math.ceil(piece.length / 100) + piece.split('\n').length - 1

/**
 * Draws a text of any length, in an element that preserves line breaks. Pieces of long ones are laid out only when they become
 * visible, since some hundred thousand characters without a space can freeze a browser for minutes. Copying gives the exact text.
 */
export const longText = (text = '') =>
  text.length <= MAX_UNSPLIT_CHARS
    ? text
    : guard([text], () =>
        text.match(PIECES)!.map(piece => html`<span class="piece" style="--rows: ${rowsOf(piece)}">${piece}</span>`),
      )
