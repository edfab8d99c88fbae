import titles from 'virtual:words/titles'
import { newEvent } from '../../common/event'
import { parseJson } from '../../common/json'
import { fillPlaces } from '../../common/text'
import { readLocal, writeLocal } from './local-storage'
import { deviceState, state } from './state'

declare module './state' {
  interface State {
    i18nLang: string
    i18nCountry: string
  }
}
deviceState({ i18nLang: 'pt', i18nCountry: 'BR' })

/** The interface's languages, in the order of the language select. */
export const I18N_LANGS = [
  { code: 'pt', name: 'Português', country: 'BR' },
  { code: 'en', name: 'English', country: 'US' },
  { code: 'es', name: 'Español', country: 'ES' },
  { code: 'ru', name: 'Русский', country: 'RU' },
  { code: 'zh', name: '中文（简体）', country: 'CN' },
]

const I18N_COUNTRIES =
  `BR PT US GB ES MX AR AO MZ CA AU IE CL CO PE UY PY BO EC VE CR CU DO GT HN NI PA SV PR DE FR IT NL BE CH AT SE NO DK
  FI PL CZ GR RO HU TR RU UA CN IN JP KR ID TH VN PH MY SG AE SA EG IL ZA NG KE ET IR NZ`.split(/\s+/)

/** The title of a new thread in each language. A thread with any of them counts as untitled. */
export const DEFAULT_TITLES = titles

type Words = Record<string, string>

const files: Record<string, () => Promise<{ default: Words }>> = {
  en: () => import('virtual:words/en'),
  es: () => import('virtual:words/es'),
  ru: () => import('virtual:words/ru'),
  zh: () => import('virtual:words/zh'),
}
const loaded: Record<string, Words> = { pt: {} }

/** The translation of exactly this Portuguese text, if there is one. */
export const translationOf = (pt: string): string | undefined => {
  const words = loaded[state.i18nLang] ?? {}
  // `hasOwn`, since somebody's own text may be "constructor".
  return (Object.hasOwn(words, pt) && words[pt]) || undefined
}

/** Translates a Portuguese text and fills in its `{values}`. */
export const t = (pt: string, values?: Record<string, unknown>) => fillPlaces(translationOf(pt) ?? pt, values)

/** A Portuguese text as data, to be stored and translated whenever it is shown. Its values may be such texts, too. */
export interface Translatable {
  text: string
  values?: Record<string, string | number | Translatable>
}

/**
 * Checks a `Translatable` that another person's device sent. Real ones have at most ten values, each used at most twice: without
 * these limits, a few nested ones could grow into an endless text.
 */
export const isTranslatable = (input: unknown, depth = 5): input is Translatable => {
  const { text, values = {} } = (input ?? {}) as Translatable
  if (typeof text !== 'string' || !values || !depth) return false
  const entries = Object.entries(values)
  if (entries.length > 10) return false
  return entries.every(
    ([name, value]) =>
      text.split(`{${name}}`).length <= 3 &&
      (['string', 'number'].includes(typeof value) || isTranslatable(value, depth - 1)),
  )
}

export const translate = ({ text, values = {} }: Translatable): string => {
  const sentence = translationOf(text) ?? text
  const translateValue = ([name, value]: [string, string | number | Translatable]) => {
    if (typeof value !== 'object') return [name, value]
    // The sentence around the value brings its own full stop.
    const hasFullStop = sentence.includes(`{${name}}.`) || sentence.includes(`{${name}}。`)
    return [name, hasFullStop ? translate(value).replace(/[.。]$/, '') : translate(value)]
  }
  return fillPlaces(sentence, Object.fromEntries(Object.entries(values).map(translateValue)))
}

/** An error with a translated message. Its `words` are for those who store it and translate it again later. */
export const translatedError = (text: string, values?: Translatable['values']) =>
  Object.assign(new Error(translate({ text, values })), { words: { text, values } as Translatable })

export const i18nLocale = () => `${state.i18nLang}-${state.i18nCountry}`

const PREFERENCE = 'velmora-lang'

/** The browser's language and country. Portuguese stands in for languages that we lack, with the country if we know it. */
export const i18nDetect = (preferred = navigator.languages?.[0] || navigator.language || 'pt-BR') => {
  const [language, region = ''] = preferred.split('-')
  const supported = I18N_LANGS.find(one => one.code === language) ?? I18N_LANGS[0]
  const country = region.toUpperCase()
  return { lang: supported.code, country: I18N_COUNTRIES.includes(country) ? country : supported.country }
}

/** Applies the language chosen on this device, or else the browser's, and loads its translations. */
export const i18nLoadPref = async () => {
  const saved = parseJson<{ lang?: string; country?: string }>(readLocal(PREFERENCE))
  const detected = i18nDetect()
  await setLanguage(saved?.lang || detected.lang, saved?.country || detected.country)
}

/** Without storage the browser's language is detected again at the next start. */
export const i18nSavePref = () => {
  writeLocal(PREFERENCE, JSON.stringify({ lang: state.i18nLang, country: state.i18nCountry }))
}

const changes = newEvent()

/** Adds a listener for changes of the language or country. */
export const onLanguageChange = changes.on

let languageCalls = 0

/**
 * Changes the language and country of the page, without saving them; an absent one stays as it is. Of several calls the last one
 * wins, whichever translations arrive first.
 */
export const setLanguage = async (lang?: string | null, country?: string | null) => {
  const call = ++languageCalls
  const next = lang || state.i18nLang
  if (!loaded[next] && files[next]) {
    try {
      loaded[next] = (await files[next]()).default
    } catch (error) {
      console.warn('[Velmora] Idioma indisponível:', error)
    }
  }
  // Stop if nothing changes: recreating every element of the page would only disturb the person.
  if (call !== languageCalls || (next === state.i18nLang && (country || state.i18nCountry) === state.i18nCountry))
    return
  state.i18nLang = next
  state.i18nCountry = country || state.i18nCountry
  document.documentElement.lang = i18nLocale()
  changes.tell()
}

const i18nCountryName = (code: string) => {
  try {
    return new Intl.DisplayNames([i18nLocale()], { type: 'region' }).of(code) ?? code
  } catch {
    return code
  }
}

/** The countries by name, sorted as the current language sorts. */
export const countryChoices = () => {
  const { compare } = new Intl.Collator(i18nLocale())
  return I18N_COUNTRIES.map(code => ({ code, name: i18nCountryName(code) })).sort((a, b) => compare(a.name, b.name))
}

/**
 * Caches a formatter until the language or the device's time zone changes, since creating one takes longer than a hundred uses. A
 * formatter of dates keeps the zone in which it was created.
 */
export const cachedPerLocale = <Writer>(create: (locale: string) => Writer) => {
  let cached: { locale: string; zone: number; writer: Writer } | undefined
  return () => {
    const locale = i18nLocale()
    const zone = new Date().getTimezoneOffset()
    if (cached?.locale !== locale || cached.zone !== zone) cached = { locale, zone, writer: create(locale) }
    return cached.writer
  }
}

/** The current locale, but with a clock of 24 hours where a time in the afternoon would look like one in the morning. */
const clockLocale = cachedPerLocale(locale => {
  // In Argentina's Spanish, browsers write both 1:20 and 13:20 as "01:20:00".
  const [morning, afternoon] = [1, 13].map(hour => new Date(2000, 0, 1, hour).toLocaleString(locale))
  return morning === afternoon ? `${locale}-u-hc-h23` : locale
})

/** Date and time in the person's language and country; '' for an invalid date. */
export const fmtDateTime = (time: number | Date) => {
  const date = new Date(time)
  return Number.isNaN(date.getTime()) ? '' : date.toLocaleString(clockLocale())
}

const numbers = cachedPerLocale(locale =>
  [0, 1, 2].map(
    digits => new Intl.NumberFormat(locale, { minimumFractionDigits: digits, maximumFractionDigits: digits }),
  ),
)

export const fmtNumber = (value: number, digits: 0 | 1 | 2 = 0) => numbers()[digits].format(value)
