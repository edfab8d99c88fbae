import { parseJson } from '../../common/json'
import { readLocal, writeLocal } from '../kernel/local-storage'
import { state } from '../kernel/state'
import { loadAllThreads } from '../threads/load'
import type { Thread } from '../threads/thread'

/**
 * The folder that each thread was linked to on this computer. A thread's own record names it too, but that is synced: another
 * device or the service could change it there to reach other folders.
 */
type Links = Record<string, string>

export const NOT_CHOSEN = 'esta pasta não foi escolhida neste computador.'

let read: { key: string; links: Links } | undefined

const keyNow = () => `velmora-linked-folders-${state.currentUser?.userId}`

const currentLinks = (): Links => {
  const key = keyNow()
  if (read?.key === key) return read.links
  // If the stored links can't be read, people have to link their folders again.
  read = { key, links: parseJson<Links>(readLocal(key)) ?? {} }
  return read.links
}

const add = (added: Links) => {
  const links = Object.assign(currentLinks(), added)
  writeLocal(keyNow(), JSON.stringify(links))
}

/** Links a thread to a folder on this computer, or unlinks it if `folder` is empty. */
export const linkHere = ({ id }: Thread, folder: string) => add({ [id]: folder })

export const isLinkedHere = ({ id, folderPath }: Thread) => !!folderPath && currentLinks()[id] === folderPath

/** Takes over links from earlier versions, which only had them in the threads. */
export const adoptLinks = async () => {
  const key = keyNow()
  if (readLocal(key) !== null || !(await loadAllThreads()) || key !== keyNow()) return
  add(Object.fromEntries(state.threads.flatMap(({ id, folderPath }) => (folderPath ? [[id, folderPath]] : []))))
}
