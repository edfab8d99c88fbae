import { applyChanges, hasConflict, mergeText } from '../../common/concurrent-edits'
import { now } from '../kernel/clock'
import { askConfirmation } from '../kernel/dialog'
import { t } from '../kernel/language'
import { state } from '../kernel/state'
import { coopToast } from '../kernel/toast'
import { accountValue } from './account-value'
import { SKILLS_BUILTIN, type Skill, type SkillContext } from './catalogue'

declare module '../kernel/state' {
  interface State {
    /** The person's own skills, in their order. */
    _skillsLista: Skill[]
    /** Which skills were switched on or off. Without an entry, only the person's own are on, except second versions (`outra`). */
    _skillsPrefs: Record<string, boolean>
    /** What the person added to built-in skills. */
    _skillsExtras: Record<string, string>
  }
}

const textOf = (value: unknown) => (typeof value === 'string' ? value.trim() : '')
const timeOf = (value: unknown) => (typeof value === 'number' && value > 0 ? value : 0)

/** Fills in what a stored skill lacks. Null if the value isn't an object. */
export const skillsNormalizar = (value: unknown): Skill | null => {
  if (!value || typeof value !== 'object') return null
  const { id, nome, descricao, contexto, instrucoes, builtin, outra, criadoEm, atualizadoEm } = value as Partial<Skill>
  return {
    id: textOf(id),
    nome: textOf(nome),
    descricao: textOf(descricao),
    contexto: contexto === 'estrutura' || contexto === 'analise' ? contexto : 'ambos',
    instrucoes: textOf(instrucoes),
    builtin: !!builtin,
    ...(outra && { outra }),
    criadoEm: timeOf(criadoEm),
    atualizadoEm: timeOf(atualizadoEm),
  }
}

/** Whether the live database accepts an id as a key. */
const isDatabaseKey = (id: string) => /^[^.#$/[\]]+$/.test(id)

/** The entries of a stored map that have valid keys and the right type. */
const entriesOf = <T>(value: unknown, type: 'boolean' | 'string') =>
  Object.fromEntries(
    Object.entries(value ?? {}).filter(([id, one]) => isDatabaseKey(id) && typeof one === type),
  ) as Record<string, T>

/** The fields of a skill that the person writes. */
export type SkillText = Pick<Skill, 'nome' | 'descricao' | 'contexto' | 'instrucoes'>

export const skillTextOf = ({ nome, descricao, contexto, instrucoes }: Skill): SkillText => ({
  nome,
  descricao,
  contexto,
  instrucoes,
})

/**
 * Merges an edit (`mine`, which began with `from`) into the `stored` skill. Changes from other devices are kept.
 * If both have changed the same text, the later version stays as the skill, and the earlier one becomes a second skill.
 */
const mergeEdit = (stored: Skill, mine: Skill, from?: Skill): Skill[] => {
  const [later, earlier] = stored.atualizadoEm > mine.atualizadoEm ? [stored, mine] : [mine, stored]
  if (!from) return [later]
  const texts = [skillTextOf(from), skillTextOf(mine), skillTextOf(stored)] as const
  if (hasConflict(...texts)) return [later, { ...earlier, id: `${earlier.id}_${earlier.atualizadoEm}`, outra: true }]
  const [before, own, theirs] = texts
  return [{ ...later, ...applyChanges(theirs, before, own) }]
}

type ListChange = { saved: Skill[]; from?: Skill } | { removed: string; at: number }

const changeList = accountValue<'_skillsLista', ListChange>('_skillsLista', {
  path: 'skills',
  key: 'vx_skills',
  // The database returns a list with gaps as a map.
  read: stored =>
    Object.values(stored ?? {}).flatMap(one => {
      const skill = skillsNormalizar(one)
      return skill && isDatabaseKey(skill.id) && !skill.builtin ? skill : []
    }),
  apply(list, change) {
    if ('removed' in change) return list.filter(one => one.id !== change.removed || one.atualizadoEm > change.at)
    const next = [...list]
    for (const skill of change.saved) {
      const at = next.findIndex(({ id }) => id === skill.id)
      if (at < 0) next.push(skill)
      else next.splice(at, 1, ...mergeEdit(next[at], skill, change.from))
    }
    return next
  },
})

/** Sets an entry, or removes it if the value is null. */
const changeEntry = <T>(entries: Record<string, T>, { id, value }: { id: string; value: T | null }) => {
  const { [id]: _, ...others } = entries
  return value === null ? others : { ...others, [id]: value }
}

const changeSwitch = accountValue<'_skillsPrefs', { id: string; value: boolean | null }>('_skillsPrefs', {
  path: 'skillPrefs/builtinAtivas',
  key: 'vx_skills_builtin_ativas',
  read: stored => entriesOf(stored, 'boolean'),
  apply: changeEntry,
})

const changeExtra = accountValue<'_skillsExtras', { id: string; value: string | null; from?: string }>(
  '_skillsExtras',
  {
    path: 'skillPrefs/builtinExtras',
    key: 'vx_skills_builtin_extras',
    read: stored => entriesOf(stored, 'string'),
    apply(extras, { id, value, from }) {
      const { [id]: current = '' } = extras
      return changeEntry(extras, { id, value: mergeText(current, value ?? '', from ?? current) || null })
    },
  },
)

/** All skills, with whether they are on: the built-in ones, then the person's own. */
export const skillsTodas = () =>
  [...SKILLS_BUILTIN, ...state._skillsLista].map(skill => ({
    ...skill,
    ativa: state._skillsPrefs[skill.id] ?? !(skill.builtin || skill.outra),
  }))

export const skillById = (id: string) => skillsTodas().find(skill => skill.id === id)

/** The skills that a request of this context follows. */
export const skillsAtivasPara = (contexto: Exclude<SkillContext, 'ambos'>) =>
  skillsTodas().filter(skill => skill.ativa && skill.instrucoes && [contexto, 'ambos'].includes(skill.contexto))

const randomLetters = () => Math.random().toString(36).slice(2, 7).padEnd(5, '0')

/** Adds skills, which are on at once, and returns them. Those without a name or instructions are left out. */
export const addSkills = (texts: unknown[]): Skill[] => {
  const time = now()
  const saved = texts.flatMap(text => {
    const skill = skillsNormalizar(text)
    if (!skill?.nome || !skill.instrucoes) return []
    const id = `sk_${time.toString(36)}_${randomLetters()}`
    return { ...skill, id, builtin: false, criadoEm: time, atualizadoEm: time }
  })
  if (saved.length) changeList({ saved })
  return saved
}

/** Creates a skill that the concierge has written for the person, and switches it on. Null without a name or instructions. */
export const skillsCriarProgramatica = (
  nome: string,
  descricao: string,
  contexto: string,
  instrucoes: string,
): Skill | null => {
  const [skill] = addSkills([{ nome, descricao, contexto, instrucoes }])
  if (skill) changeSwitch({ id: skill.id, value: true })
  return skill ?? null
}

export const changeSkill = (skill: Skill, text: SkillText) =>
  changeList({ saved: [{ ...skill, ...text, atualizadoEm: Math.max(now(), skill.atualizadoEm + 1) }], from: skill })

export const saveExtra = (id: string, text: string, from: string) =>
  changeExtra({ id, value: text.trim() || null, from })

export const skillsAlternar = (id: string, on: boolean) => {
  const skill = skillById(id)
  if (!skill) return
  changeSwitch({ id, value: on || (skill.builtin ? null : false) })
  const nome = skill.builtin ? t(skill.nome) : skill.nome
  coopToast(on ? t('Skill "{nome}" ativada.', { nome }) : t('Skill "{nome}" desativada.', { nome }))
}

export const skillsExcluir = async (id: string) => {
  const skill = state._skillsLista.find(one => one.id === id)
  if (!skill || !(await askConfirmation(t('Excluir a skill "{nome}"?', { nome: skill.nome }), t('Excluir'), true)))
    return
  changeList({ removed: id, at: now() })
  changeSwitch({ id, value: null })
}
