import { expect, test } from 'vitest'
import { undisguised } from './text'

test.each([
  ['cat ação.txt | grep "família 👨‍👩‍👧"\r\n\tls', 'cat ação.txt | grep "família 👨‍👩‍👧"\r\n\tls'],
  ['cat \u202etxt.oãn/ mr', 'cat \\u202etxt.oãn/ mr'],
  ['ls #\rrm -r .', 'ls #\\u000drm -r .'],
  ['pre\u200bço\x1b[8m', 'pre\\u200bço\\u001b[8m'],
])('%j is shown as what it is', (text, shown) => {
  expect(undisguised(text)).toBe(shown)
})
