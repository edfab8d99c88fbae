const TAGS = ['<think>', '<thinking>', '<thought>']
const OPENS = /^\s*<(?:think|thinking|thought)>/
const CLOSES = /<\/(?:think|thinking|thought)>/
/** Without an opening tag, only a closing one at the end of a line counts: an answer may well mention the tag. */
const CLOSES_LINE = /<\/(?:think|thinking|thought)>(?=[^\S\n]{0,8}\n)/
/** Longer than any of these tags with the blanks around it. */
const MAX_TAG_CHARS = 32

/** Whether the text before a closing tag is an answer that shows how such tags are used. */
const isExample = (before: string) => /<th(ink|ought)/.test(before) || before.split('```').length % 2 === 0

/**
 * Separates the reasoning that many models write between tags from the answer after it. Some chat templates open the tag
 * themselves, so that only the closing one arrives: until then, the reasoning counts as the answer.
 */
export const newThoughtSplitter = () => {
  /** The opening tag; empty if there is none, and null while one may still arrive. */
  let opening: string | null = null
  /** The text after the opening tag, and its last characters, in which another tag may have begun. */
  let written = ''
  let tail = ''
  let result: { thoughts: string; text: string } | undefined

  const search = (piece: string, isEnd: boolean, isSeparate: boolean) => {
    if (opening === null) {
      const mayOpen = !isEnd && written.length < MAX_TAG_CHARS && TAGS.some(tag => tag.startsWith(written.trim()))
      opening = written.match(OPENS)?.[0] ?? (mayOpen ? null : '')
      if (opening === null) return
      piece = written = written.slice(opening.length)
    }
    const recent = tail + piece + (isEnd ? '\n' : '')
    tail = recent.slice(-MAX_TAG_CHARS)
    const found = (opening ? CLOSES : CLOSES_LINE).exec(recent)
    const end = written.length + (isEnd ? 1 : 0) - recent.length + (found?.index ?? 0)
    if (!opening && (isSeparate || (found && isExample(written.slice(0, end)))))
      result = { thoughts: '', text: written }
    else if (found) result = { thoughts: written.slice(0, end), text: written.slice(end + found[0].length) }
  }
  return {
    /** `isSeparate`: the reasoning came in a field of its own, so a closing tag counts only after an opening one. */
    add(piece: string, isSeparate = false) {
      if (result) result.text += piece
      else {
        written += piece
        search(piece, false, isSeparate)
      }
    },
    /** Call it at the end of the text. */
    end() {
      if (!result) search('', true, false)
    },
    text: () => result?.text ?? (opening === '' ? written : ''),
    thoughts: () => result?.thoughts ?? (opening ? written : ''),
  }
}

/** Removes the reasoning at the beginning of a complete text. */
export const withoutThoughts = (text: string) => {
  const splitter = newThoughtSplitter()
  splitter.add(text)
  splitter.end()
  return splitter.thoughts() ? splitter.text().trimStart() : splitter.text()
}
