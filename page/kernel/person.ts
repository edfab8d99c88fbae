/*
 * Names, colours and photos of other people come from their devices. These are the gates that they pass before they
 * stand in a style or an address.
 */

/** A colour as given, in lower case, or empty text. */
export const coopSafeColor = (value: unknown): string => {
  const text = typeof value === 'string' ? value.trim().toLowerCase() : ''
  return /^(#[0-9a-f]{3,8}|(rgb|hsl)a?\([\d.,%\s]+\)|[a-z]{3,20})$/.test(text) ? text : ''
}

/** A photo's web address, or null. A line's end would end it in a style too. */
export const coopSafeUrl = (value: unknown): string | null => {
  const text = typeof value === 'string' ? value.trim() : ''
  return /^(https?:)?\/\/[^'"\\<>\p{Cc}]*$/iu.test(text) ? text : null
}

/** What stands for a person in a circle: the first letters of their first two names, or the first two of a single one. */
export const coopInitials = (name = '') => {
  const [first, second] = name
    .trim()
    .split(/\s+/)
    .map(word => [...word])
  const letters = second ? [first[0], second[0]] : first.slice(0, 2)
  return letters.join('').toUpperCase() || '?'
}
