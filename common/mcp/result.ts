import { parsed } from '../json'

/** A picture that a tool made, in base64. */
export interface Picture {
  type: string
  data: string
}

const isPicture = (type: unknown): type is string => /^image\/(png|jpe?g|webp|gif|avif|bmp)$/.test(`${type}`)

const isBytes = (value: unknown): value is string => typeof value === 'string' && value.length > 1000

/**
 * A result is one text, in which each thing that isn't words is a line of JSON. Pictures and files stand there as long rows of
 * letters: nobody reads them, and they leave a model no room for anything else.
 */
export const readable = (result: string) => {
  const pictures: Picture[] = []
  const withoutBytes = (line: string) => {
    if (line[0] !== '{' || !/"(data|blob)":"/.test(line)) return line
    const shown = JSON.stringify(parsed(line), (key, value) => {
      const { mimeType: type, data, blob = data } = value ?? {}
      if (isPicture(type) && typeof blob === 'string' && blob) pictures.push({ type, data: blob })
      return /^(data|blob)$/.test(key) && isBytes(value) ? `(${Math.floor((value.length * 3) / 4)} bytes)` : value
    })
    // A tool may also write such signs by itself.
    return shown ?? line
  }
  return { text: result.split('\n').map(withoutBytes).join('\n'), pictures }
}
