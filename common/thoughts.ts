const TAGS = ['<think>', '<thinking>', '<thought>']
const OPENS = /^\s*<(?:think|thinking|thought)>/
const CLOSES = /<\/(?:think|thinking|thought)>/
/** Without an opening tag, only a closing one at the end of a line counts: an answer may well mention the tag. */
const CLOSES_LINE = /<\/(?:think|thinking|thought)>(?=[^\S\n]{0,8}\n)/
/** Longer than any of these tags with the blanks around it. */
const MARK = 32

/** Whether the text before a closing tag is an answer that shows how such tags are used. */
const isExample = (before: string) => /<th(ink|ought)/.test(before) || before.split('```').length % 2 === 0

/**
 * Separates the reasoning that many models write between tags from the answer after it. Some chat templates open the tag
 * themselves, so that only the closing one arrives: until then, the reasoning counts as the answer.
 */
export const newWords = () => {
  /** The opening tag; empty if there is none, and null while one may still arrive. */
  let opening: string | null = null
  /** The text after that, and its last characters, in which a tag may have begun. */
  let written = ''
  let last = ''
  let result: { thoughts: string; text: string } | undefined

  const look = (piece: string, isEnd: boolean, isBeside: boolean) => {
    if (opening === null) {
      const mayOpen = !isEnd && written.length < MARK && TAGS.some(tag => tag.startsWith(written.trim()))
      opening = written.match(OPENS)?.[0] ?? (mayOpen ? null : '')
      if (opening === null) return
      piece = written = written.slice(opening.length)
    }
    const now = last + piece + (isEnd ? '\n' : '')
    last = now.slice(-MARK)
    const found = (opening ? CLOSES : CLOSES_LINE).exec(now)
    const end = written.length + (isEnd ? 1 : 0) - now.length + (found?.index ?? 0)
    if (!opening && (isBeside || (found && isExample(written.slice(0, end))))) result = { thoughts: '', text: written }
    else if (found) result = { thoughts: written.slice(0, end), text: written.slice(end + found[0].length) }
  }
  return {
    /** `beside`: reasoning came in a field of its own, so a closing tag counts only after an opening one. */
    add(piece: string, beside = false) {
      if (result) result.text += piece
      else {
        written += piece
        look(piece, false, beside)
      }
    },
    /** Call it at the end of the text. */
    end() {
      if (!result) look('', true, false)
    },
    text: () => result?.text ?? (opening === '' ? written : ''),
    thoughts: () => result?.thoughts ?? (opening ? written : ''),
  }
}

/** Removes the reasoning at the beginning of a complete text. */
export const withoutThoughts = (text: string) => {
  const words = newWords()
  words.add(text)
  words.end()
  return words.thoughts() ? words.text().trimStart() : words.text()
}
