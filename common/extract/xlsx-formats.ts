import { format, formatColor, getFormatFromId, isDateFormat } from 'numfmt'
import { walkXml } from './xml'
import type { Package } from './zip'

/** Workbooks count days from 1900; old ones from the Mac count from 1904, which is 1462 days later. */
const DAYS_1904 = 1462

/** The built-in date formats that depend on the reader's country. */
const localDates = (language: string) => {
  const parts = new Intl.DateTimeFormat(language, { day: '2-digit', month: '2-digit', year: 'numeric' }).formatToParts()
  const marks: Record<string, string> = { day: 'dd', month: 'mm', year: 'yyyy' }
  const date = parts.map(({ type, value }) => marks[type] ?? value).join('')
  return new Map([
    [14, date],
    [22, `${date} hh:mm`],
  ])
}

/** Without this, an amount in euros would have Germany's separators among others with the reader's own: 1.234 beside 1,234. */
const withoutCountry = (code: string) =>
  isDateFormat(code) ? code : code.replace(/\[\$([^\]-]*)-[\da-f]+\]/gi, (_, currency) => currency && `"${currency}"`)

/** Reads how the workbook shows its cells. */
export const readCellFormats = async (pack: Package, from1904: boolean, language: string) => {
  const codes = localDates(language)
  const styles: { format: number; isStruck: boolean }[] = []
  /** For each font, whether it strikes out its text. */
  const fonts: boolean[] = []
  let list = ''
  await walkXml(pack.read('xl/styles.xml'), {
    open(name, { numFmtId, formatCode, fontId, val }) {
      if (name === 'numFmt' && formatCode) codes.set(Number(numFmtId), withoutCountry(formatCode))
      else if (name === 'fonts' || name === 'cellXfs') list = name
      else if (name === 'font' && list === 'fonts') fonts.push(false)
      else if (name === 'strike' && list === 'fonts') fonts[fonts.length - 1] = !/^(0|false)$/.test(val)
      else if (name === 'xf' && list === 'cellXfs')
        styles.push({ format: Number(numFmtId ?? 0), isStruck: !!fonts[Number(fontId ?? 0)] })
    },
    close(name) {
      if (name === list) list = ''
    },
  })
  const digits = new Intl.NumberFormat('en-US', { useGrouping: false, maximumSignificantDigits: 15 })
  // The browser's own rules have another decimal sign for some countries, which would mix 1.234 and 1,234 in a sheet.
  const [, decimalSign] = format('0.0', 0, { locale: language })
  const plain = (number: number) => digits.format(number).replace('.', decimalSign)

  /** Shows a value as the workbook does: 46083 may be a date, 0.125 a percentage. */
  const formatCell = (value: string | boolean, style: number): string => {
    if (typeof value === 'boolean') return format('General', value, { locale: language })
    const number = Number(value)
    if (value === '' || !Number.isFinite(number)) return value
    const code = codes.get(styles[style]?.format) ?? getFormatFromId(styles[style]?.format ?? 0) ?? 'General'
    if (/^(general|@)$/i.test(code)) return plain(number)
    const shifted = from1904 && isDateFormat(code) ? number + DAYS_1904 : number
    const show = (one: number) => format(code, one, { locale: language, throws: false, invalid: plain(number) }).trim()
    const text = show(shifted)
    // Many workbooks show a loss like a gain, only in red.
    const isToldByColor =
      number < 0 && /^[^-(]*[1-9]/.test(text) && formatColor(code, number, { throws: false }) && text === show(-number)
    return isToldByColor ? `-${text}` : text
  }

  return { formatCell, isStruck: (style: number) => !!styles[style]?.isStruck }
}
