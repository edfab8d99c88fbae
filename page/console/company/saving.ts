import { printOf } from '../../../common/print'
import { changedIn, collide, type Saved } from '../../../common/saved'
import { sure } from '../../kernel/dialog'
import { t } from '../../kernel/language'

/**
 * Saves a record that somebody has written, made from what stood there `before`. What others have changed in it since stands
 * too; where they have changed the same, the person reads theirs and decides. Answers what is stored then; null when they
 * keep it as it is.
 */
export const saveOver = async <T extends object>(
  before: T,
  mine: T,
  save: (mine: T, from: string) => Promise<Saved<T>>,
  told: (theirs: T) => string,
): Promise<T | null> => {
  const { now } = await save(mine, printOf(before))
  if (!now) return mine
  const question = () =>
    t('Alguém mudou isto enquanto você escrevia. Agora está assim:\n\n{texto}', { texto: told(now) || t('(vazio)') })
  if (collide(before, mine, now) && !(await sure(question(), t('Substituir pelo meu'), true))) return null
  return saveOver(now, changedIn(now, before, mine), save, told)
}
