const TAGS = ['<think>', '<thinking>', '<thought>']
const OPENS = /^\s*<(?:think|thinking|thought)>/
const CLOSES = /<\/(?:think|thinking|thought)>/g
/** Thoughts that nothing opened end with a line of their own: an answer may well speak of the tag. */
const CLOSES_LINE = /<\/(?:think|thinking|thought)>(?=[^\S\n]{0,8}\n)/g
/** More characters than a closing tag and the end of its line have. */
const TAIL = 24

/** Whether what stands before a closing tag is an answer that shows how such tags are used. */
const isExample = (before: string) => /<th(ink|ought)/.test(before) || before.split('```').length % 2 === 0

/**
 * Tells the thoughts that many models write in front of their answer from the answer itself. Some templates open them before
 * the model begins, so that only the closing tag comes: until then they pass for the answer.
 */
export const newWords = () => {
  let written = ''
  let seen = 0
  /** What opened the thoughts; empty where nothing did, and null as long as a tag may be on its way. */
  let opening: string | null = null
  /** Where the thoughts end and where the answer begins; null for an answer without any. */
  let parting: { end: number; begin: number } | null | undefined

  const look = (isEnd = false, isBeside = false) => {
    if (parting !== undefined) return
    const mayOpen = !isEnd && TAGS.some(tag => tag.startsWith(written.trim()))
    opening ??= written.match(OPENS)?.[0] ?? (mayOpen ? null : '')
    if (opening === null) return
    if (isBeside && !opening) {
      parting = null
      return
    }
    const closes = opening ? CLOSES : CLOSES_LINE
    closes.lastIndex = Math.max(seen, opening.length)
    const found = closes.exec(isEnd ? `${written}\n` : written)
    seen = written.length - TAIL
    if (!found) return
    const { index: end } = found
    parting = opening || !isExample(written.slice(0, end)) ? { end, begin: end + found[0].length } : null
  }
  return {
    /** Where thoughts came `beside` the text, only what opens some in it ends them. */
    add(piece: string, beside = false) {
      written += piece
      look(false, beside)
    },
    /** Nothing more comes. */
    end: () => look(true),
    text: () => (parting ? written.slice(parting.begin) : opening === '' ? written : ''),
    thoughts: () => (parting || opening ? written.slice(opening!.length, parting?.end) : ''),
  }
}

/** A whole text without the thoughts in front of it. */
export const withoutThoughts = (text: string) => {
  const words = newWords()
  words.add(text)
  words.end()
  return words.thoughts() ? words.text().trimStart() : words.text()
}
