/** Why a model had more to say: it reached its longest answer, or a filter of its API stopped it. */
export type Cut = 'length' | 'content_filter'

/** Reads that from the reason that an API gives for an answer's end, each in its own words. */
export const cutBy = (reason?: string | null): Cut | null =>
  /length|max_tokens/i.test(reason ?? '')
    ? 'length'
    : /filter|safety|sensitive|prohibited|b(lack|lock)list/i.test(reason ?? '')
      ? 'content_filter'
      : null
