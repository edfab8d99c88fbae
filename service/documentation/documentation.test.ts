import { expect, test } from 'vitest'
import { LANGUAGES } from '../../common/reply-language'
import { documentationPage } from './page'

const settings = { standards: { member: { busca: false } }, dailyMessages: 12_345 }
const pages = Object.fromEntries(LANGUAGES.map(language => [language, String(documentationPage(language, settings))]))

/** The texts that a person reads on a page, without code. */
const textsOf = (page: string) =>
  page
    .slice(page.indexOf('<body>'))
    .replace(/<code>.*?<\/code>/gs, '')
    .split(/<[^>]*>/)
    .map(text => text.trim())
    .filter(text => /\p{L}{3}/u.test(text))

test('texts.json translates every text, those of the README too', () => {
  const portuguese = new Set(textsOf(pages.pt))
  const same = textsOf(pages.zh).filter(text => portuguese.has(text))
  expect(new Set(same)).toEqual(new Set(['SuperAdmin']))
})

test('the page shows the present settings, and its table of contents leads to the sections', () => {
  expect(pages.pt).toContain('até 12.345 mensagens')
  const search = pages.pt.match(/Modo Busca \(web\).*?<\/tr>/s)![0]
  expect([...search.matchAll(/aria-label="(\w+)"/g)].map(([, name]) => name)).toEqual([
    'Ligada',
    'Ligada',
    'Desligada',
    'Ligada',
  ])
  for (const [, id] of pages.en.matchAll(/href="#(\w+)"/g)) expect(pages.en).toContain(`<section id="${id}">`)
  expect(pages.en).not.toMatch(/<script|\[object|undefined/)
})
