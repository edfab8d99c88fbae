const MOST = 8
const LONGEST = 2000

const WHOLE = /^https?:\/\/\S+\.(png|jpe?g|webp|gif)([?#]\S*)?$/i
const WITHIN = /https?:\/\/[^\s"'<>\\]{1,2000}?\.(?:png|jpe?g|webp|gif)(?:[?#][^\s"'<>\\]*)?/gi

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
  try {
    walk(JSON.parse(result))
  } catch {
    // Plain text.
  }
  if (!found.size) for (const [address] of result.matchAll(WITHIN)) add(address)
  return [...found]
}
