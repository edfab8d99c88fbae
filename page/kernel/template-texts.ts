import { escapeHtml } from './text'

/** Stands for a value between two strings of a template. */
const VALUE = '\0'

/** A comment, a tag, or the text between two of those. */
const PIECES = /<!--.*?-->|<(\/?)([\w-]*)(?:"[^"]*"|'[^']*'|[^"'>])*>|[^<\0]+/gs

/** Attributes whose text people read, except those that contain a value. */
const TEXT_ATTRIBUTES = /(\s(?:title|placeholder|aria-label|alt|label)=(["']))([^\0]*?)(?=\2)/gi

/** Elements whose content isn't translated. */
const UNTRANSLATED = /^(?:style|script|code|pre)$/i

/**
 * Walks the fixed strings of a template and hands each text that people read to `change`: a piece of text between two
 * tags or values, or a whole tooltip, placeholder or label. Line breaks inside a text count as one space.
 */
export const mapTexts = (strings: readonly string[], change: (text: string) => string | undefined): string[] => {
  const swap = (text: string) => {
    const words = text.trim()
    const changed = words && change(words.replace(/\s+/g, ' '))
    return changed ? text.replace(words, () => escapeHtml(changed)) : text
  }
  let untranslatedTag = ''
  const piece = (text: string, slash?: string, name = '') => {
    if (text[0] !== '<') return untranslatedTag ? text : swap(text)
    if (slash && name === untranslatedTag) untranslatedTag = ''
    else if (!slash && UNTRANSLATED.test(name)) untranslatedTag = name
    return text.replace(TEXT_ATTRIBUTES, (_, start: string, _quote, words: string) => start + swap(words))
  }
  return strings.join(VALUE).replace(PIECES, piece).split(VALUE)
}
