import { parsed } from '../../../common/json'

const MOST = 8
const LONGEST = 2000

/** The picture's name may itself stand in a query, before other parts of it. */
const WHOLE = /^https?:\/\/\S+\.(png|jpe?g|webp|gif)([?#&]\S*)?$/i
/** The signs that end a sentence or close a bracket behind an address are none of it. */
const WITHIN = /https?:\/\/[^\s"'<>\\]{1,2000}?\.(?:png|jpe?g|webp|gif)(?:[?#&][^\s"'<>\\]*[^\s"'<>\\.,;:!)\]}])?/gi

/** JSON that was cut, or stands in a text, may write signs of an address in another way. */
const unescaped = (text: string) => text.replace(/\\u0026/gi, '&').replaceAll('\\/', '/')

/** The addresses of pictures that a tool's result names. */
export const mcpImagensDe = (result: unknown): string[] => {
  if (typeof result !== 'string' || !result) return []
  const found = new Set<string>()
  const add = (text: string) => {
    if (found.size >= MOST || text.length > LONGEST || !WHOLE.test(text) || !URL.canParse(text)) return false
    const { size } = found
    return found.add(text).size > size
  }
  const walk = (value: unknown) => {
    if (typeof value === 'string') add(value)
    else if (value && typeof value === 'object') {
      const { thumbnailUrl } = value as { thumbnailUrl?: unknown }
      // The full picture stands beside its small one.
      if (typeof thumbnailUrl === 'string' && add(thumbnailUrl)) return
      for (const part of Object.values(value)) walk(part)
    }
  }
  walk(parsed(result))
  if (!found.size) for (const [address] of unescaped(result).matchAll(WITHIN)) add(address)
  return [...found]
}
