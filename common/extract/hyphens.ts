const WORD = /\p{L}+(?:-\p{L}+)*/gu

/** Words whose hyphen is their own, by how Portuguese spells and stresses them. */
const isCompound = (first: string, second: string) =>
  // "segunda-feira", "guarda-vidas", "pré-venda"
  second === 'feira' ||
  /^(guarda|beija|arranha|pré|pós|pró|além|aquém|recém)$/.test(first) ||
  // "fazê-lo", "trata-se"
  (/[áêô]$/.test(first) && /^l[oa]s?$/.test(second)) ||
  (/^[a-zç]{3,}[aemu]$/.test(first) && second === 'se') ||
  // "médico-hospitalar": no single word is stressed so far from its end.
  ((first + second).match(/[áéíóúâêô](.*)/)?.[1].match(/[aeiouãõáéíóúâêô]+/g)?.length ?? 0) > 2

/** Makes words whole that a line's end had cut in two. How the document writes a word elsewhere tells its spelling. */
export const withWholeWords = (pages: string[][]): string[][] => {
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
      const keeps =
        line[0] === '-' || known.has(`${start}-${end}`) || (!known.has(start + end) && isCompound(start, end))
      out[out.length - 1] = last.slice(0, -1) + (keeps ? '-' : '') + line.replace(/^-/, '')
    }
    return out
  })
}
