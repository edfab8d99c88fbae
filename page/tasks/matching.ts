import type { TaskBoard, TaskMeta, TaskPerson } from '../../common/tasks'
import { searchable } from '../kernel/text'

/** A name for comparisons, without case and accents. */
export const taskNorm = (text: string) => searchable(text).trim()

export const taskMatchBoard = (boards: TaskBoard[], nome = ''): TaskBoard | undefined => {
  const wanted = taskNorm(nome)
  if (wanted.length < 3) return undefined
  const isNear = (name: string) => !!name && (name.includes(wanted) || wanted.includes(name))
  return boards.find(({ name }) => taskNorm(name) === wanted) ?? boards.find(({ name }) => isNear(taskNorm(name)))
}

/** Why a board was chosen. */
export type Motivo = 'empresa' | 'projeto' | 'pessoal' | 'ultimo' | 'primeiro'

/** The board that a conversation most likely belongs to: `folder` is the name of its project, `last` the id of the last board. */
export const taskPickBoard = (
  { boards, orgName }: Pick<TaskMeta, 'boards' | 'orgName'>,
  { folder, last }: { folder?: string; last?: string | null },
): { board: TaskBoard; motivo: Motivo } => {
  const candidates: [Motivo, TaskBoard | undefined][] = [
    ['empresa', taskMatchBoard(boards, orgName)],
    ['projeto', taskMatchBoard(boards, folder)],
    ['pessoal', taskMatchBoard(boards, 'pessoal')],
    ['ultimo', boards.find(({ id }) => id === last)],
  ]
  for (const [motivo, board] of candidates) if (board) return { board, motivo }
  return { board: boards[0], motivo: 'primeiro' }
}

/** Whether one name has all of another, as whole words: "Ana Prado" has "Ana", but "Mariana" hasn't. */
const hasName = (whole: string, part: string) => ` ${whole} `.includes(` ${part} `)

/** The member whom a conversation means by a name, which may only be a part of theirs. */
export const personNamed = (members: TaskPerson[], cited: string): TaskPerson | undefined => {
  const wanted = taskNorm(cited).replace(/^@/, '')
  if (!wanted) return undefined
  const people = members.map(member => ({
    member,
    name: taskNorm(member.fullName),
    user: taskNorm(member.username),
  }))
  const found =
    people.find(({ name, user }) => name === wanted || user === wanted) ??
    people.find(({ name }) => name && (hasName(name, wanted) || hasName(wanted, name))) ??
    people.find(({ name, user }) => name.includes(wanted) || (!!name && wanted.includes(name)) || user.includes(wanted))
  return found?.member
}
