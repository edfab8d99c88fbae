import { nameOf, pathNames } from '../workspace/paths'
import { newRecentList } from './recent-list'

const recents = newRecentList('vx_code_recentes')

/** The folders that were opened on this device, the latest first. */
export const codeLerRecentes = recents.all

export const codeGuardarRecente = recents.add

export const codeEsquecerRecente = recents.remove

/** Keeps only the ten latest folders and those in `held`, whose projects hold something that the person could lose. */
export const codePodarRecentes = (held: string[]) => {
  const folders = recents.all()
  recents.set([...new Set([...folders.slice(0, 10), ...folders.filter(folder => held.includes(folder)), ...held])])
}

/** The last name in a path. */
export const codeNomeCurto = nameOf

/** A project's name: that of its folder, with as many of the parent folders as set it apart from others of the same name. */
export const projectName = (folder: string) => {
  const parts = pathNames(folder)
  const others = recents.all().filter(one => one !== folder)
  const isAmbiguous = (length: number) =>
    others.some(one => pathNames(one).slice(-length).join('/') === parts.slice(-length).join('/'))
  let length = 1
  while (length < parts.length && isAmbiguous(length)) length++
  const parents = parts.slice(-length, -1).join('/')
  return codeNomeCurto(folder) + (parents && ` · ${parents}`)
}
