import { promisify } from 'node:util'
import { crc32, deflate } from 'node:zlib'

const pack = promisify(deflate)

/** How many colours the sky has. The sun and the hills follow in the palette. */
const SKY_COLOURS = 160
const MAX_HILLS = 6

const colour = (hue: number, saturation: number, light: number): number[] =>
  [0, 8, 4].map(shift => {
    const place = (shift + hue / 30) % 12
    return Math.round(
      255 * (light - saturation * Math.min(light, 1 - light) * Math.max(-1, Math.min(place - 3, 9 - place, 1))),
    )
  })

const chunk = (name: string, data: Buffer) => {
  const body = Buffer.concat([Buffer.from(name), data])
  const lengthAndCrc = Buffer.alloc(8)
  lengthAndCrc.writeUInt32BE(data.length)
  lengthAndCrc.writeUInt32BE(crc32(body), 4)
  return Buffer.concat([lengthAndCrc.subarray(0, 4), body, lengthAndCrc.subarray(4)])
}

/** Encodes a PNG. Each row begins with a zero, for "no filter", and then has the palette index of each pixel. */
const png = async (width: number, height: number, palette: number[][], rows: Buffer) => {
  const head = Buffer.from([0, 0, 0, 0, 0, 0, 0, 0, 8, 3, 0, 0, 0])
  head.writeUInt32BE(width)
  head.writeUInt32BE(height, 4)
  return Buffer.concat([
    Buffer.from('\x89PNG\r\n\x1a\n', 'latin1'),
    chunk('IHDR', head),
    chunk('PLTE', Buffer.from(palette.flat())),
    chunk('IDAT', await pack(rows, { level: 4 })),
    chunk('IEND', Buffer.alloc(0)),
  ])
}

/** The demonstration model's picture: an evening with colours made from the whole prompt, and hills for its longest words. */
export const paint = async (prompt: string, [width, height]: [width: number, height: number]): Promise<Buffer> => {
  const words = (prompt.toLowerCase().match(/[\p{L}\p{N}]+/gu) ?? [prompt]).slice(0, 1000)
  const numberOf = (text: string) => crc32(text) / 2 ** 32
  const mood = numberOf(words.join(' '))
  const hue = 360 * mood
  const longestWords = [...new Set(words)].sort((a, b) => b.length - a.length).slice(0, MAX_HILLS)

  const palette = [
    ...Array.from({ length: SKY_COLOURS }, (_, at) => {
      const low = at / SKY_COLOURS
      return colour((hue + 70 * low) % 360, 0.45 + 0.3 * low, 0.3 + 0.5 * low)
    }),
    colour((hue + 80) % 360, 0.9, 0.93),
    ...longestWords.map((_, at) => colour((hue + 20) % 360, 0.35, 0.5 - (0.36 * (at + 1)) / longestWords.length)),
  ]

  const hills = longestWords.map((word, at) => {
    const seed = numberOf(word)
    const base = height * (0.62 + (0.3 * at) / longestWords.length)
    const rise = height * (0.03 + Math.min(word.length, 12) * 0.006)
    return Int32Array.from({ length: width }, (_, x) => {
      const angle = (x / width) * Math.PI * 2
      return (
        base - rise * (Math.sin(angle * (0.6 + seed) + seed * 40) + 0.4 * Math.sin(angle * (1.7 + seed) + seed * 90))
      )
    })
  })

  const peaks = hills.map(top => top.reduce((highest, y) => Math.min(highest, y)))

  const rows = Buffer.alloc((width + 1) * height)
  const sun = { x: width * (0.25 + 0.5 * mood), y: height * 0.5, radius: Math.min(width, height) * 0.11 }
  for (let y = 0; y < height; y++) {
    const row = rows.subarray(y * (width + 1) + 1, (y + 1) * (width + 1))
    row.fill(Math.min(SKY_COLOURS - 1, Math.floor((SKY_COLOURS * y) / (height * 0.75))))
    const half = Math.sqrt(sun.radius ** 2 - (y - sun.y) ** 2)
    if (half > 0) row.fill(SKY_COLOURS, Math.round(sun.x - half), Math.round(sun.x + half))
    hills.forEach((top, at) => {
      if (y < peaks[at]) return
      for (let x = 0; x < width; x++) if (y >= top[x]) row[x] = SKY_COLOURS + 1 + at
    })
  }
  return png(width, height, palette, rows)
}
