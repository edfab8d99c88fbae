import type { Effort } from '../../../common/coding'
import { keep, kept } from '../../kernel/kept'
import { t } from '../../kernel/language'
import { tellEngine } from '../engine'
import { tellOurs } from './tell'

const EFFORT = 'vx_hs_effort'

export const EFFORTS: Record<Effort, string> = { low: 'Low', medium: 'Medium', high: 'High' }

/** How much the model thinks before it acts. */
export const hsEffortSalvo = (): Effort => {
  const saved = kept(EFFORT)
  return saved === 'low' || saved === 'medium' ? saved : 'high'
}

export const tellEffort = () => tellEngine('POST /api/effort', {}, { effort: hsEffortSalvo() })

export const hsTrocarEffort = (effort: Effort) => {
  keep(EFFORT, effort)
  return tellOurs(tellEffort, () => t('Effort: {nivel}.', { nivel: EFFORTS[effort] }))
}
