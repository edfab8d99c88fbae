/** Why a model had more to say: it reached its longest answer, or a filter of its API stopped it. */
export type Cut = 'length' | 'content_filter'

/** What people read of it. */
export const CUT_WORDS: Record<Cut, string> = {
  length: 'A resposta chegou ao tamanho máximo deste modelo. Peça para ele continuar.',
  content_filter: 'Um filtro da API cortou esta resposta. Escreva o pedido de outro jeito ou escolha outro modelo.',
}

/** Reads that from the reason that an API gives for an answer's end, each in its own words. */
export const cutBy = (reason?: string | null): Cut | null =>
  /length|max_tokens/i.test(reason ?? '')
    ? 'length'
    : /filter|safety|sensitive|prohibited|b(lack|lock)list/i.test(reason ?? '')
      ? 'content_filter'
      : null
