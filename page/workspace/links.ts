import { parsed } from '../../common/json'
import { keep, kept } from '../kernel/kept'
import { state } from '../kernel/state'
import { allRead } from '../threads/load'
import type { Thread } from '../threads/thread'

/**
 * Which thread was linked to which folder on this computer. A thread's own record tells it too, but that comes from the
 * account's other devices, and through the service: whoever changes it there reaches nothing here.
 */
type Links = Record<string, string>

export const NOT_CHOSEN = 'esta pasta não foi escolhida neste computador.'

let read: { key: string; links: Links } | undefined

const keyNow = () => `velmora-linked-folders-${state.currentUser?.userId}`

const linksNow = (): Links => {
  const key = keyNow()
  if (read?.key === key) return read.links
  // Where it can't be read, the folders are linked anew.
  read = { key, links: parsed<Links>(kept(key)) ?? {} }
  return read.links
}

const add = (more: Links) => {
  const links = Object.assign(linksNow(), more)
  keep(keyNow(), JSON.stringify(links))
}

/** An empty folder unlinks it. */
export const linkHere = ({ id }: Thread, folder: string) => add({ [id]: folder })

export const isLinkedHere = ({ id, folderPath }: Thread) => !!folderPath && linksNow()[id] === folderPath

/** Takes over the links from before they were noted. */
export const adoptLinks = async () => {
  const key = keyNow()
  if (kept(key) !== null || !(await allRead()) || key !== keyNow()) return
  add(Object.fromEntries(state.threads.flatMap(({ id, folderPath }) => (folderPath ? [[id, folderPath]] : []))))
}
