import { redraw } from '../kernel/markup'
import { latest } from './latest'

const recents = latest('vx_code_recentes', 10)

/** The folders that were opened on this device, the latest first. */
export const codeLerRecentes = recents.all

export const codeGuardarRecente = (folder: string) => {
  recents.add(folder)
  redraw()
}

export const codeEsquecerRecente = (folder: string) => {
  recents.remove(folder)
  redraw()
}

/** A folder's own name. */
export const codeNomeCurto = (path: string) => path.split(/[\\/]/).filter(Boolean).at(-1) ?? path
