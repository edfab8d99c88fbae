import { parsed } from '../../common/json'
import { keep, kept } from '../kernel/kept'
import { state } from '../kernel/state'
import { allRead } from '../threads/load'
import type { Thread } from '../threads/thread'

/**
 * The folder that each thread was linked to on this computer. A thread's own record names it too, but that is synced: another
 * device or the service could change it there to reach other folders.
 */
type Links = Record<string, string>

export const NOT_CHOSEN = 'esta pasta não foi escolhida neste computador.'

let read: { key: string; links: Links } | undefined

const keyNow = () => `velmora-linked-folders-${state.currentUser?.userId}`

const linksNow = (): Links => {
  const key = keyNow()
  if (read?.key === key) return read.links
  // If the stored links can't be read, people have to link their folders again.
  read = { key, links: parsed<Links>(kept(key)) ?? {} }
  return read.links
}

const add = (more: Links) => {
  const links = Object.assign(linksNow(), more)
  keep(keyNow(), JSON.stringify(links))
}

/** Links a thread to a folder on this computer, or unlinks it if `folder` is empty. */
export const linkHere = ({ id }: Thread, folder: string) => add({ [id]: folder })

export const isLinkedHere = ({ id, folderPath }: Thread) => !!folderPath && linksNow()[id] === folderPath

/** Takes over links from earlier versions, which only had them in the threads. */
export const adoptLinks = async () => {
  const key = keyNow()
  if (kept(key) !== null || !(await allRead()) || key !== keyNow()) return
  add(Object.fromEntries(state.threads.flatMap(({ id, folderPath }) => (folderPath ? [[id, folderPath]] : []))))
}
