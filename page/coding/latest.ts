import { parsed } from '../../common/json'
import { keep, kept } from '../kernel/kept'
import { redraw } from '../kernel/markup'

/** A list of texts that this device keeps under a key, each once and the latest first. */
export const latest = (key: string, most = Infinity) => {
  const all = (): string[] => {
    const list = parsed(kept(key))
    return Array.isArray(list) ? list.filter(one => typeof one === 'string') : []
  }
  const without = (text: string) => all().filter(one => one !== text)
  const set = (list: string[]) => {
    keep(key, JSON.stringify(list.slice(0, most)))
    redraw()
  }
  return {
    all,
    set,
    add: (text: string) => set([text, ...without(text)]),
    remove: (text: string) => set(without(text)),
  }
}
