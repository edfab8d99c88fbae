import { readdirSync, readFileSync } from 'node:fs'
import { parse, type Rule } from 'postcss'
import { expect, test } from 'vitest'

/** Splits a selector at characters that match `at`, except inside parentheses. */
const cut = (selector: string, at: RegExp) => {
  const parts = ['']
  let depth = 0
  for (const mark of selector) {
    if (mark === '(') depth++
    if (mark === ')') depth--
    if (!depth && at.test(mark)) parts.push('')
    else parts[parts.length - 1] += mark
  }
  return parts.map(part => part.trim()).filter(Boolean)
}

/** The full selectors of a rule, including those of the rules that it is nested in. */
const selectorsOf = (rule: Rule): string[] => {
  let above: Rule['parent'] | undefined = rule.parent
  while (above && above.type !== 'rule') above = above.parent as Rule['parent']
  const own = cut(rule.selector, /,/)
  if (!above) return own
  return selectorsOf(above as Rule).flatMap(outer =>
    own.map(one => (one.includes('&') ? one.replaceAll('&', outer) : `${outer} ${one}`)),
  )
}

/** Whether the last part of a selector matches only few elements. Most plain tags don't: a long answer has thousands of them. */
const isNamed = (element: string): boolean => {
  const outside = element.replace(/:not\(.*?\)|:(is|where)\(.*\)/gs, '')
  if (/[.#[]|^(svg|button|input|select|small|header)/.test(outside)) return true
  const either = element.match(/:(?:is|where)\((.*)\)/s)?.[1]
  return !!either && cut(either, /,/).every(one => isNamed(cut(one, /[\s>+~]/).at(-1)!))
}

// To hide text by such a rule, set `--words`: the text inherits it, and uses it as its `display`.
test(':has, :hover and :focus-within restyle only few elements, so that long answers stay fast', () => {
  const sheets = (readdirSync('page', { recursive: true }) as string[]).filter(file => file.endsWith('.css'))
  const tooBroad = sheets.flatMap(file => {
    const found: string[] = []
    const sheet = parse(readFileSync(`page/${file}`, 'utf8'))
    // Rules for paper cost nothing on the screen.
    sheet.walkAtRules('media', media => void (media.params === 'print' && media.remove()))
    sheet.walkRules(rule => {
      for (const selector of selectorsOf(rule)) {
        const steps = cut(selector, /[\s>+~]/)
        const last = steps.pop()!
        if (/:(has|hover|focus-within)\b/.test(steps.join(' ')) && !isNamed(last)) found.push(`${file}: ${selector}`)
      }
    })
    return found
  })
  expect(tooBroad).toEqual([])
})
