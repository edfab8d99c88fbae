/** Escapes text for generated markup: element content and double-quoted attributes. */
export const escapeHtml = (value: unknown): string =>
  String(value ?? '')
    .replaceAll('&', '&amp;')
    .replaceAll('<', '&lt;')
    .replaceAll('>', '&gt;')
    .replaceAll('"', '&quot;')

/** Line breaks of already escaped text as markup. */
export const nl2br = (text: string) => text.replaceAll('\n', '<br>')

/** A text for searching: in lower case, without accents. */
export const searchable = (text: string) =>
  text
    .toLowerCase()
    .normalize('NFD')
    .replace(/[\u0300-\u036f]/g, '')
