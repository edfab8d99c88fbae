/* Colours and photos of other people come from their devices: they are checked here before they go into a style or address. */

/** The colour in lower case, or '' if it isn't one. */
export const coopSafeColor = (value: unknown): string => {
  const text = typeof value === 'string' ? value.trim().toLowerCase() : ''
  return /^(#[0-9a-f]{3,8}|(rgb|hsl)a?\([\d.,%\s]+\)|[a-z]{3,20})$/.test(text) ? text : ''
}

/** The photo's address, or null if it isn't one or could break out of a `url()`, which a line break can, too. */
export const coopSafeUrl = (value: unknown): string | null => {
  const text = typeof value === 'string' ? value.trim() : ''
  return /^(https?:)?\/\/[^'"\\<>\p{Cc}]*$/iu.test(text) ? text : null
}

/** A person's initials for the avatar: the first letters of their first two names, or the first two letters of a single one. */
export const coopInitials = (name = '') => {
  const [first, second] = name
    .trim()
    .split(/\s+/)
    .map(word => [...word])
  const letters = second ? [first[0], second[0]] : first.slice(0, 2)
  return letters.join('').toUpperCase() || '?'
}
