import { choiceBar } from '../../kernel/choices'
import { t } from '../../kernel/language'
import { redraw } from '../../kernel/markup'
import { ownState } from '../../kernel/state'
import { sidePanel } from './panel'

interface Part {
  /** Portuguese; translated when shown. */
  label: string
  enter: () => unknown
  /** Has to include `bar`, which leads to the other parts. */
  view: (bar: unknown) => unknown
}

/** A tab with several parts. The first one shows until the person chooses another. */
export const tabWithParts = (name: string, parts: Record<string, Part>) => {
  const chosen = ownState(name, () => ({ part: Object.keys(parts)[0] }))
  const enter = () => parts[chosen.part].enter()
  const choose = (part: string) => {
    chosen.part = part
    sidePanel.now = null
    void enter()
    redraw()
  }
  const labels = () => Object.fromEntries(Object.entries(parts).map(([part, { label }]) => [part, t(label)]))
  return { enter, view: () => parts[chosen.part].view(choiceBar(labels(), chosen.part, choose)) }
}
