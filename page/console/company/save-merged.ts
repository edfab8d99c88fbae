import { applyChanges, hasConflict, type SaveResult } from '../../../common/concurrent-edits'
import { hashOf } from '../../../common/hash'
import { askConfirmation } from '../../kernel/dialog'
import { t } from '../../kernel/language'

/**
 * Saves a record (`mine`) that the person has edited, beginning with `before`. Changes that others have made to it since then are
 * kept. If they have changed the same field, the person sees their version, as `describe` puts it, and decides. Resolves to what
 * is stored in the end, or to null if the person keeps the others' version.
 */
export const saveMerged = async <T extends object>(
  before: T,
  mine: T,
  save: (mine: T, from: string) => Promise<SaveResult<T>>,
  describe: (theirs: T) => string,
): Promise<T | null> => {
  const { now: current } = await save(mine, hashOf(before))
  if (!current) return mine
  const question = () =>
    t('Alguém mudou isto enquanto você escrevia. Agora está assim:\n\n{texto}', {
      texto: describe(current) || t('(vazio)'),
    })
  if (hasConflict(before, mine, current) && !(await askConfirmation(question(), t('Substituir pelo meu'), true)))
    return null
  return saveMerged(current, applyChanges(current, before, mine), save, describe)
}
