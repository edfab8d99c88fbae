const TAGS = ['<think>', '<thinking>', '<thought>']
const OPENS = /^\s*<(?:think|thinking|thought)>/
const CLOSES = /<\/(?:think|thinking|thought)>/
/** Thoughts that nothing opened end with a line of their own: an answer may well speak of the tag. */
const CLOSES_LINE = /<\/(?:think|thinking|thought)>(?=[^\S\n]{0,8}\n)/
/** More characters than such an end has, or an opening with the blanks before it. */
const MARK = 32

/** Whether what stands before a closing tag is an answer that shows how such tags are used. */
const isExample = (before: string) => /<th(ink|ought)/.test(before) || before.split('```').length % 2 === 0

/**
 * Tells the thoughts that many models write in front of their answer from the answer itself. Some templates open them before
 * the model begins, so that only the closing tag comes: until then they pass for the answer.
 */
export const newWords = () => {
  /** What opened the thoughts; empty where nothing did, and null as long as a tag may be on its way. */
  let opening: string | null = null
  /** What came behind that, and its last characters, in which a tag may have begun. */
  let written = ''
  let last = ''
  let parted: { thoughts: string; text: string } | undefined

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
    if (!opening && (isBeside || (found && isExample(written.slice(0, end))))) parted = { thoughts: '', text: written }
    else if (found) parted = { thoughts: written.slice(0, end), text: written.slice(end + found[0].length) }
  }
  return {
    /** Where thoughts came `beside` the text, only what opens some in it ends them. */
    add(piece: string, beside = false) {
      if (parted) parted.text += piece
      else {
        written += piece
        look(piece, false, beside)
      }
    },
    /** Nothing more comes. */
    end() {
      if (!parted) look('', true, false)
    },
    text: () => parted?.text ?? (opening === '' ? written : ''),
    thoughts: () => parted?.thoughts ?? (opening ? written : ''),
  }
}

/** A whole text without the thoughts in front of it. */
export const withoutThoughts = (text: string) => {
  const words = newWords()
  words.add(text)
  words.end()
  return words.thoughts() ? words.text().trimStart() : words.text()
}
