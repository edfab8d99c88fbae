const ENTITIES: Record<string, string> = { amp: '&', lt: '<', gt: '>', quot: '"', '#39': "'", nbsp: ' ' }

/** The text of stored markup. It isn't escaped any more, so don't use it as markup. */
export const plainText = (markup: string) =>
  markup
    .replace(/<[^<>]*>/g, ' ')
    .replace(/\s+/g, ' ')
    .replace(/&(#39|\w{2,4});/g, (whole, name) => ENTITIES[name] ?? whole)
    .trim()
