const WORD = /\p{L}+(?:-\p{L}+)*/gu

/** Whether a Portuguese word is spelled with a hyphen, judging by its parts and its stress. */
const isCompound = (first: string, second: string) =>
  // "segunda-feira", "guarda-vidas", "pré-venda"
  second === 'feira' ||
  /^(guarda|beija|arranha|pré|pós|pró|além|aquém|recém)$/.test(first) ||
  // "fazê-lo", "trata-se"
  (/[áêô]$/.test(first) && /^l[oa]s?$/.test(second)) ||
  (/^[a-zç]{3,}[aemu]$/.test(first) && second === 'se') ||
  // "médico-hospitalar": in a single word the stress can't be so far from the end.
  ((first + second).match(/[áéíóúâêô](.*)/)?.[1].match(/[aeiouãõáéíóúâêô]+/g)?.length ?? 0) > 2

/** Joins words that were hyphenated at the end of a line. How the document spells a word elsewhere decides about its hyphen. */
export const joinHyphenated = (pages: string[][]): string[][] => {
  const known = new Set<string>()
  for (const lines of pages)
    for (const line of lines) for (const [word] of line.matchAll(WORD)) known.add(word.toLowerCase())

  return pages.map(lines => {
    const out: string[] = []
    for (const line of lines) {
      const last = out.at(-1) ?? ''
      const first = last.match(/(\p{L}+)[-‐\u00ad]$/u)?.[1]
      const second = line.match(/^-?([a-zà-ú]\p{L}*)/u)?.[1]
      if (!first || !second || /^(#|- |\d+[.)])/.test(last)) {
        out.push(line)
        continue
      }
      const [start, end] = [first.toLowerCase(), second.toLowerCase()]
      const keepsHyphen =
        line[0] === '-' || known.has(`${start}-${end}`) || (!known.has(start + end) && isCompound(start, end))
      out[out.length - 1] = last.slice(0, -1) + (keepsHyphen ? '-' : '') + line.replace(/^-/, '')
    }
    return out
  })
}
