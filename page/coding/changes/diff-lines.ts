import { type Range, RangeSet } from '@codemirror/state'
import { Decoration, EditorView, GutterMarker, gutter, WidgetType } from '@codemirror/view'
import { readable } from '../files/editor'
import type { DiffLine, Hunk } from './unified'

/** The sign before a line, and its colour. */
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
const SIGNS = { same: undefined, added: new Sign('added', '+'), deleted: new Sign('deleted', '−') }
const LOOKS = {
  same: undefined,
  added: Decoration.line({ class: 'added' }),
  deleted: Decoration.line({ class: 'deleted' }),
}

/** Stands above a stretch, and is no part of the text: what is copied is code. */
class HunkHead extends WidgetType {
  constructor(private readonly head: string) {
    super()
  }
  override eq(other: HunkHead) {
    return other.head === this.head
  }
  override toDOM() {
    const element = document.createElement('div')
    element.className = 'hunk'
    element.textContent = this.head
    return element
  }
}

/** A diff as lines of code, and what marks them in an editor. */
export const diffLines = (hunks: Hunk[]) => {
  const lines: string[] = []
  const looks: Range<Decoration>[] = []
  const signs: Range<GutterMarker>[] = []
  let at = 0
  for (const { head, lines: all } of hunks) {
    if (head) looks.push(Decoration.widget({ widget: new HunkHead(head), block: true, side: -1 }).range(at))
    for (const { kind, text } of all) {
      const [look, sign] = [LOOKS[kind], SIGNS[kind]]
      if (look && sign) {
        looks.push(look.range(at))
        signs.push(sign.range(at))
      }
      lines.push(text)
      at += text.length + 1
    }
  }
  const marks = RangeSet.of(signs)
  return {
    lines,
    extensions: [
      readable,
      gutter({ markers: () => marks, widgetMarker: () => BESIDE_HUNK }),
      EditorView.decorations.of(Decoration.set(looks, true)),
    ],
  }
}
