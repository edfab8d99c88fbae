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

export const coopInitials = (name?: string) => (name ? name.trim().slice(0, 2).toUpperCase() : '?')
