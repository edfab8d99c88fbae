/** Text for generated markup: element text and double-quoted attributes. */
export const escapeHtml = (value: unknown): string =>
  String(value ?? '')
    .replaceAll('&', '&amp;')
    .replaceAll('<', '&lt;')
    .replaceAll('>', '&gt;')
    .replaceAll('"', '&quot;')

/** Line breaks of already escaped text as markup. */
export const nl2br = (text: string) => text.replaceAll('\n', '<br>')
