import { parseJson } from '../json'

/** A picture from a tool, in base64. */
export interface Picture {
  type: string
  data: string
}

const isPicture = (type: unknown): type is string => /^image\/(png|jpe?g|webp|gif|avif|bmp)$/.test(`${type}`)

const isBytes = (value: unknown): value is string => typeof value === 'string' && value.length > 1000

/**
 * Takes pictures and files out of a tool's result, where each stands as base64 in a line of JSON. Nobody can read them there, and
 * they would use up the model's context.
 */
export const extractPictures = (result: string) => {
  const pictures: Picture[] = []
  const withoutBytes = (line: string) => {
    if (line[0] !== '{' || !/"(data|blob)":"/.test(line)) return line
    const shown = JSON.stringify(parseJson(line), (key, value) => {
      const { mimeType: type, data, blob = data } = value ?? {}
      if (isPicture(type) && typeof blob === 'string' && blob) pictures.push({ type, data: blob })
      return /^(data|blob)$/.test(key) && isBytes(value) ? `(${Math.floor((value.length * 3) / 4)} bytes)` : value
    })
    // The line isn't JSON: the tool's own text only looks like it.
    return shown ?? line
  }
  return { text: result.split('\n').map(withoutBytes).join('\n'), pictures }
}
