import { nameOf, names } from '../workspace/paths'
import { latest } from './latest'

const recents = latest('vx_code_recentes', 10)

/** The folders that were opened on this device, the latest first. */
export const codeLerRecentes = recents.all

export const codeGuardarRecente = recents.add

export const codeEsquecerRecente = recents.remove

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
