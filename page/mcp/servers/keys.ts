import { t } from '../../kernel/language'

/** A key as people paste it: often with the word that stands before it in a header. */
export const asKey = (text: string) => {
  const key = text.trim().replace(/^Bearer\s+/i, '')
  if (!/^[\x21-\x7e]+$/.test(key))
    throw new Error(t('isto não é um token: ele é uma só palavra, sem espaços nem acentos'))
  return key
}
