import { expect, test } from 'vitest'
import { typedCount } from './fields'
import { iconeLucide } from './icon-names'
import { countryChoices, fmtDateTime, I18N_LANGS, i18nDetect, setLanguage, t } from './language'
import { state } from './state'
import { mapTexts } from './template-texts'
import { escapeHtml } from './text'

const upper = (...strings: string[]) => mapTexts(strings, text => text.toUpperCase()).join('¦')

test.each([
  ['<b>um texto</b>', '<b>UM TEXTO</b>'],
  ['<b>\n  duas\n  linhas </b>', '<b>\n  DUAS LINHAS </b>'],
  ['<i title="dica" class="x">a</i>', '<i title="DICA" class="x">A</i>'],
  ['<code>let x</code> depois', '<code>let x</code> DEPOIS'],
  ['<!-- nota --><p>oi</p>', '<!-- nota --><p>OI</p>'],
])('mapTexts changes exactly the texts to be translated in %s', (template, result) => {
  expect(upper(template)).toBe(result)
})

test('a value in a template splits the text around it, and an attribute that contains one is left alone', () => {
  expect(upper('<a class="x ', '" title="dica ', '">antes ', ' depois</a>')).toBe(
    '<a class="x ¦" title="dica ¦">ANTES ¦ DEPOIS</a>',
  )
  expect(upper('<button @click=', ' title="fechar">', '</button>')).toBe('<button @click=¦ title="FECHAR">¦</button>')
})

test('a translation is written as text, never as markup', () => {
  expect(mapTexts(['<b>a</b>'], () => 'x < "y" & z')).toEqual(['<b>x &lt; &quot;y&quot; &amp; z</b>'])
})

test('texts are translated into the chosen language, with their values filled in literally', async () => {
  globalThis.document ??= { documentElement: {} } as Document
  expect(t('{n} mensagens', { n: 3 })).toBe('3 mensagens')
  await setLanguage('en', 'GB')
  expect(t('{n} mensagens', { n: '$& {n}' })).toBe('$& {n} messages')
  expect(t('um texto {sem} linha')).toBe('um texto {sem} linha')
  expect(t('constructor')).toBe('constructor')
  await setLanguage('pt', 'BR')
  expect(state.i18nLang).toBe('pt')
})

test('a time in the afternoon never reads like one in the morning, whatever the language and country', async () => {
  globalThis.document ??= { documentElement: {} } as Document
  const unclear: string[] = []
  for (const { code } of I18N_LANGS) {
    for (const { code: country } of countryChoices()) {
      await setLanguage(code, country)
      const [morning, afternoon] = [1, 13].map(hour => fmtDateTime(new Date(2027, 0, 3, hour, 20)))
      if (morning === afternoon) unclear.push(`${code}-${country}: ${afternoon}`)
    }
  }
  await setLanguage('pt', 'BR')
  expect(unclear).toEqual([])
})

test.each([
  ['en-AU', 'en', 'AU'],
  ['en-XY', 'en', 'US'],
  ['de-DE', 'pt', 'DE'],
  ['zh-Hans-CN', 'zh', 'CN'],
  ['fr-FR', 'pt', 'FR'],
  ['ru', 'ru', 'RU'],
])('for a browser set to %s, the language is %s and the country %s', (preferred, lang, country) => {
  expect(i18nDetect(preferred)).toEqual({ lang, country })
})

test.each([
  ['fa-trash-alt', 'trash-2'],
  ['fa-folder', 'folder'],
  ['gamepad-2', 'gamepad-2'],
  ['fa-unheard-of', 'fa-unheard-of'],
  ['', 'circle'],
  [42, 'circle'],
])('the icon %s is drawn as %s', (name, current) => {
  expect(iconeLucide(name)).toBe(current)
})

test.each([
  ['<b>"a"</b> & b', '&lt;b&gt;&quot;a&quot;&lt;/b&gt; &amp; b'],
  [null, ''],
  [42, '42'],
])('%s is escaped', (value, text) => {
  expect(escapeHtml(value)).toBe(text)
})

test.each([
  ['1000', 1000],
  ['1.000', 1000],
  ['1,000,000', 1_000_000],
  [' 12 000 ', 12_000],
  ['10,00,000', 1_000_000],
  ['1.5', Number.NaN],
  ['1,5', Number.NaN],
  ['1.000,00', Number.NaN],
  ['1e3', Number.NaN],
  ['-5', Number.NaN],
  ['１０', Number.NaN],
])('a count typed as %s is what was meant, or none', (typed, count) => {
  expect(typedCount(typed)).toBe(count)
})
