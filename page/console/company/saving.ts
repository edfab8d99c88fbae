import { printOf } from '../../../common/print'
import { changedIn, collide, type Saved } from '../../../common/saved'
import { sure } from '../../kernel/dialog'
import { t } from '../../kernel/language'

/**
 * Saves a record (`mine`) that the person has edited, beginning with `before`. Changes that others have made to it since then are
 * kept. If they have changed the same field, the person sees their version, as `told` describes it, and decides. Resolves to what
 * is stored in the end, or to null if the person keeps the others' version.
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
