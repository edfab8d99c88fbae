import { type CodeMessage, isOpen } from '../message'
import { type CodeProjectState, isBusy } from '../project'
import { forColleagues } from './told'

/*
 * What agents do just now stands in the room by itself, for as long as it holds: whoever comes in sees it, and whoever missed
 * something has it at its place as soon as the host's page has it.
 */

/** Where among its messages the turn of a project begins that runs. Without one, all of them are over. */
export const beginningOf = (project: CodeProjectState) =>
  isBusy(project) ? project.mensagens.findLastIndex(({ tipo }) => tipo === 'pedido') + 1 : project.mensagens.length

/** What colleagues see of a project's messages from one of them on. */
export const presentIn = ({ mensagens }: CodeProjectState, start = 0) =>
  mensagens.slice(start).flatMap(one => forColleagues(one) ?? [])

/** By which a message is known, on both sides. */
const keyOf = (one: CodeMessage) => {
  if ('textID' in one) return one.textID
  if ('callId' in one) return one.callId
  return 'pedido' in one ? one.pedido.id : 'id' in one ? one.id : undefined
}

const isUnderWay = (one: CodeMessage) => isOpen(one) || (one.tipo === 'ferramenta' && one.estado === 'rodando')

/**
 * Brings what a colleague sees in step with what the room says now. What is over has gone from there and stays here, and so
 * does what they have written in between.
 */
export const showPresent = (project: CodeProjectState, told: unknown) => {
  const steps = Object.values(told ?? {}).flatMap(one => forColleagues(one) ?? [])
  const present = new Set<string | undefined>(steps.map(keyOf))
  const before = project.mensagens.filter(one => !isUnderWay(one) || present.has(keyOf(one)))
  const first = before.findIndex(one => present.has(keyOf(one)))
  const latest = first < 0 ? [] : before.splice(first)
  let at = 0
  for (const step of steps) {
    const found = latest.findIndex((one, place) => place >= at && keyOf(one) === keyOf(step))
    if (found < 0) {
      while (latest[at]?.tipo === 'pedido') at++
      latest.splice(at, 0, step)
    } else {
      Object.assign(latest[found], step)
      at = found
    }
    at++
  }
  project.mensagens = [...before, ...latest]
}
