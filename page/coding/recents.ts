import { nameOf, names } from '../workspace/paths'
import { latest } from './latest'

const recents = latest('vx_code_recentes')

/** The folders that were opened on this device, the latest first. */
export const codeLerRecentes = recents.all

export const codeGuardarRecente = recents.add

export const codeEsquecerRecente = recents.remove

/** Beside the ten latest, only those stay in the list that hold something of the person's, and all of these. */
export const codePodarRecentes = (held: string[]) => {
  const all = recents.all()
  recents.set([...new Set([...all.slice(0, 10), ...all.filter(folder => held.includes(folder)), ...held])])
}

/** A folder's own name. */
export const codeNomeCurto = nameOf

/** What a project is called: as its folder, and where that lies as far as it tells it from another one of the same name. */
export const projectName = (folder: string) => {
  const parts = names(folder)
  const others = recents.all().filter(one => one !== folder)
  const isShared = (length: number) =>
    others.some(one => names(one).slice(-length).join('/') === parts.slice(-length).join('/'))
  let length = 1
  while (length < parts.length && isShared(length)) length++
  const around = parts.slice(-length, -1).join('/')
  return codeNomeCurto(folder) + (around && ` · ${around}`)
}
