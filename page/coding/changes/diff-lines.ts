import { type Range, RangeSet } from '@codemirror/state'
import { Decoration, EditorView, GutterMarker, gutter, WidgetType } from '@codemirror/view'
import { readOnlyExtensions } from '../files/editor'
import type { DiffLine, Hunk } from './read-diff'

/** The plus or minus before a line, with the class that colours the gutter there like the line. */
class Sign extends GutterMarker {
  override elementClass: string
  constructor(
    kind: DiffLine['kind'] | 'hunk',
    private readonly sign: string,
  ) {
    super()
    this.elementClass = kind
  }
  override toDOM() {
    return document.createTextNode(this.sign)
  }
}
const BESIDE_HUNK = new Sign('hunk', '')
const SIGNS = { added: new Sign('added', '+'), deleted: new Sign('deleted', '−') }

/** The header of a hunk. It isn't part of the text, so that copying takes only code. */
class HunkHead extends WidgetType {
  constructor(private readonly head: string) {
    super()
  }
  override toDOM() {
    const element = document.createElement('div')
    element.className = 'hunk'
    element.textContent = this.head
    return element
  }
}

/** A diff as lines of code, and the editor extensions that mark them. */
export const diffLines = (hunks: Hunk[]) => {
  const lines: string[] = []
  const decorations: Range<Decoration>[] = []
  const signs: Range<GutterMarker>[] = []
  let position = 0
  for (const { head, lines: hunkLines } of hunks) {
    if (head) decorations.push(Decoration.widget({ widget: new HunkHead(head), block: true, side: -1 }).range(position))
    for (const { kind, text } of hunkLines) {
      if (kind !== 'same') {
        decorations.push(Decoration.line({ class: kind }).range(position))
        signs.push(SIGNS[kind].range(position))
      }
      lines.push(text)
      position += text.length + 1
    }
  }
  const marks = RangeSet.of(signs)
  return {
    lines,
    extensions: [
      readOnlyExtensions,
      gutter({ markers: () => marks, widgetMarker: () => BESIDE_HUNK }),
      EditorView.decorations.of(Decoration.set(decorations, true)),
    ],
  }
}
