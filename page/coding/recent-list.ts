import { parseJson } from '../../common/json'
import { readLocal, writeLocal } from '../kernel/local-storage'
import { redraw } from '../kernel/markup'

/** A list of texts that this device keeps under a key, each once and the latest first. */
export const newRecentList = (key: string, limit = Infinity) => {
  const all = (): string[] => {
    const list = parseJson(readLocal(key))
    return Array.isArray(list) ? list.filter(one => typeof one === 'string') : []
  }
  const without = (text: string) => all().filter(one => one !== text)
  const set = (list: string[]) => {
    writeLocal(key, JSON.stringify(list.slice(0, limit)))
    redraw()
  }
  return {
    all,
    set,
    add: (text: string) => set([text, ...without(text)]),
    remove: (text: string) => set(without(text)),
  }
}
