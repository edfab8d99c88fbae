/** Why an answer is cut off: it reached the model's maximum length, or a filter of the API stopped it. */
export type CutReason = 'length' | 'content_filter'

export const CUT_MESSAGES: Record<CutReason, string> = {
  length: 'A resposta chegou ao tamanho máximo deste modelo. Peça para ele continuar.',
  content_filter: 'Um filtro da API cortou esta resposta. Escreva o pedido de outro jeito ou escolha outro modelo.',
}

/** Recognises a cut by an API's `finish_reason`, which each vendor words differently. */
export const cutReasonOf = (reason?: string | null): CutReason | null =>
  /length|max_tokens/i.test(reason ?? '')
    ? 'length'
    : /filter|safety|sensitive|prohibited|b(lack|lock)list/i.test(reason ?? '')
      ? 'content_filter'
      : null
