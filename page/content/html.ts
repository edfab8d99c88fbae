const STRUCTURE =
  /<(?:div|section|main|header|footer|nav|ul|ol|table|form|h1|h2|h3|p|span|button|img|a|style|script|svg)[\s>]/gi
const BEGINNING = /<(?:div|section|header|footer|main|nav|table|form|h1|h2|h3|style|script|svg|ul|ol)[\s>]/i

/** Finds an HTML page, or most of one, that a model wrote without a fence. Null for prose that only mentions tags. */
export const extractHtmlSegment = (text = '') => {
  const length = text.trim().length
  if (length < 15 || !text.includes('<')) return null
  const split = (start: number, end: number) => ({
    before: text.slice(0, start),
    code: text.slice(start, end),
    after: text.slice(end),
  })

  const page = text.search(/<!doctype html|<html[\s>]/i)
  if (page >= 0) {
    const close = /<\/html\s*>/gi
    close.lastIndex = page
    return split(page, close.exec(text) ? close.lastIndex : text.length)
  }

  if ((text.match(STRUCTURE)?.length ?? 0) < 3 || !/<\/[a-z]+\s*>/i.test(text)) return null
  const start = text.search(BEGINNING)
  if (start < 0) return null
  const lastClose = text.lastIndexOf('</')
  const end = lastClose > start ? text.indexOf('>', lastClose) + 1 || text.length : text.length
  return (end - start) * 2 < length ? null : split(start, end)
}
