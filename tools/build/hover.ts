import type { Plugin } from 'postcss'

/** Whether a selector applies only under a pointer. `:is(:hover, :focus)` also applies on touch screens. */
const needsPointer = (selector: string) => selector.includes(':hover') && !/:(is|not)\([^)]*:hover/.test(selector)

/** Limits `:hover` styles to devices with a pointer. On a touch screen, they would stay after a tap and look like a selection. */
export const limitHover = (): Plugin => ({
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
