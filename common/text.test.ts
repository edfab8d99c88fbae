import { expect, test } from 'vitest'
import { undisguised } from './text'

test.each([
  ['cat ação.txt | grep "família 👨‍👩‍👧"\r\n\tls', 'cat ação.txt | grep "família 👨‍👩‍👧"\r\n\tls'],
  ['cat \u202etxt.oãn/ mr', 'cat \\u{202e}txt.oãn/ mr'],
  ['ls #\rrm -r .', 'ls #\\u{d}rm -r .'],
  ['pre\u200bço\x1b[8m', 'pre\\u{200b}ço\\u{1b}[8m'],
])('%j is shown as what it is', (text, shown) => {
  expect(undisguised(text)).toBe(shown)
})
