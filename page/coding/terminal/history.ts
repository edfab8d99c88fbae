import { keep, kept } from '../../kernel/kept'

const CODE_TERM_HIST = 'vx_code_term_hist'
const MOST = 50

/** The commands that were run on this device, the latest first. */
export const readHistory = (): string[] => {
  try {
    const list = JSON.parse(kept(CODE_TERM_HIST) ?? '[]')
    return Array.isArray(list) ? list.filter(one => typeof one === 'string') : []
  } catch {
    return []
  }
}

/** Puts a command first, where it stands only once. */
export const remember = (command: string) => {
  const list = [command, ...readHistory().filter(one => one !== command)].slice(0, MOST)
  keep(CODE_TERM_HIST, JSON.stringify(list))
}
