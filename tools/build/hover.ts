import type { Plugin } from 'postcss'

/** What lies under the pointer, and not what is there without one: `:is(:hover, :focus)` holds for fingers too. */
const needsPointer = (selector: string) => selector.includes(':hover') && !/:(is|not)\([^)]*:hover/.test(selector)

/** A finger leaves no hover behind: after a tap, it would stay on what was tapped and look like a choice. */
export const hover = (): Plugin => ({
  postcssPlugin: 'hover',
  Rule(rule, { AtRule }) {
    const pointed = rule.selectors.filter(needsPointer)
    const { parent } = rule
    if (!pointed.length || (parent?.type === 'atrule' && 'params' in parent && parent.params === '(hover: hover)'))
      return
    const others = rule.selectors.filter(selector => !needsPointer(selector))
    rule.after(new AtRule({ name: 'media', params: '(hover: hover)', nodes: [rule.clone({ selectors: pointed })] }))
    if (others.length) rule.selectors = others
    else rule.remove()
  },
})
