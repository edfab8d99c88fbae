import { keep, kept } from '../kernel/kept'
import { redraw } from '../kernel/markup'

const RECENTS = 'vx_code_recentes'
const MOST = 10

/** The folders that were opened on this device, the latest first. */
export const codeLerRecentes = (): string[] => {
  try {
    const list = JSON.parse(kept(RECENTS) ?? '[]')
    return Array.isArray(list) ? list.filter(one => typeof one === 'string') : []
  } catch {
    return []
  }
}

const store = (list: string[]) => {
  keep(RECENTS, JSON.stringify(list.slice(0, MOST)))
  redraw()
}

export const codeGuardarRecente = (folder: string) =>
  store([folder, ...codeLerRecentes().filter(one => one !== folder)])

export const codeEsquecerRecente = (folder: string) => store(codeLerRecentes().filter(one => one !== folder))

/** A folder's own name. */
export const codeNomeCurto = (path: string) => path.split(/[\\/]/).filter(Boolean).at(-1) ?? path
