import { expect, test } from 'vitest'
import { beginning, revealAll, revealHidden, shownAddress } from './text'

test.each([
  ['R$ 1.234.567,89', 8, 'R$ '],
  ['R$ 1.234, e mais', 8, 'R$ 1.234'],
  ['Em 2026. Fim', 7, 'Em 2026'],
  ['1 234 567 ₽', 5, ''],
  ['1000,'.repeat(20), 58, '1000,'.repeat(6)],
  ['2 😀', 3, '2 '],
])('the beginning of %j holds no half number or emoji', (text, length, start) => {
  expect(beginning(text, length)).toBe(start)
})

test.each([
  ['cat ação.txt | grep "família 👨‍👩‍👧"\r\n\tls', 'cat ação.txt | grep "família 👨‍👩‍👧"\r\n\tls'],
  ['cat \u202etxt.oãn/ mr', 'cat \\u202etxt.oãn/ mr'],
  ['ls #\rrm -r .', 'ls #\\u000drm -r .'],
  ['pre\u200bço\x1b[8m', 'pre\\u200bço\\u001b[8m'],
  ['1️⃣ ❤️‍🔥 می‌خواهم', '1️⃣ ❤️‍🔥 می‌خواهم'],
  ['Oi\u{e0073}\u{e0069}', 'Oi\\u{e0073}\\u{e0069}'],
  ['O\ufe01i\u200d\u200c\u3164', 'O\\ufe01i\\u200d\\u200c\\u3164'],
])('shows hidden and reordering characters in %j', (text, shown) => {
  expect(revealHidden(text)).toBe(shown)
})

test.each([
  ['ls\n\n\ncd', 'ls\n\n\ncd'],
  ['ls\n \n\n\t\n\nrm -r .', 'ls\n⋮\nrm -r .'],
  [`ls${'\u00a0'.repeat(9000)}rm -r .`, 'ls ⋯ rm -r .'],
  [`ls${'\u2800'.repeat(9000)}rm -r .`, 'ls ⋯ rm -r .'],
])('shortens the gaps in %j', (text, shown) => {
  expect(revealAll(text)).toBe(shown)
})

test('an address with lookalike letters shows its real host', () => {
  expect(shownAddress('https://аpple.com/preço?d=nome%20e%20salário')).toBe(
    'https://xn--pple-43d.com/preço?d=nome e salário',
  )
})
