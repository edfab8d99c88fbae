import { expect, test } from 'vitest'
import { coopInitials, coopSafeColor, coopSafeUrl } from './person'

test.each([
  [' #7C6FF7 ', '#7c6ff7'],
  ['rgba(1, 2, 3, .5)', 'rgba(1, 2, 3, .5)'],
  ['Tomato', 'tomato'],
  ['red; background: url(//evil.example)', ''],
  ['url(//evil.example)', ''],
  ['#12', ''],
  [7, ''],
  [undefined, ''],
])('the colour %s of another person counts as "%s"', (value, colour) => {
  expect(coopSafeColor(value)).toBe(colour)
})

test.each([
  [' https://exemplo.com/a.png ', 'https://exemplo.com/a.png'],
  ['//exemplo.com/a.png', '//exemplo.com/a.png'],
  ['https://exemplo.com/a.png") no-repeat, url("//evil.example', null],
  ['//exemplo.com\n); position: fixed; inset: 0; background: url(//evil.example', null],
  ['data:image/png;base64,AAAA', null],
  ['javascript:alert(1)', null],
  [{}, null],
])('the photo %s of another person counts as %s', (value, address) => {
  expect(coopSafeUrl(value)).toBe(address)
})

test.each([
  [' ana', 'AN'],
  ['Ana  Prado de Melo', 'AP'],
  ['ana@exemplo.com', 'AN'],
  ['😀 Bia', '😀B'],
  [' ', '?'],
  [undefined, '?'],
])('the initials of %j are %s', (name, initials) => expect(coopInitials(name)).toBe(initials))
