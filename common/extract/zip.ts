import { Unreadable } from './document'

/** The most bytes that a file may unpack to. A few kilobytes can contain gigabytes, but no real document does. */
const maxUnpacked = (size: number) => Math.min(20_000_000 + 60 * size, 400_000_000)

interface Entry {
  method: number
  size: number
  at: number
}

const directory = (bytes: Uint8Array) => {
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength)
  let end = bytes.length - 22
  const first = Math.max(0, end - 65_536)
  while (end >= first && view.getUint32(end, true) !== 0x06054b50) end--
  if (end < first) throw new Unreadable('damaged')

  const entries = new Map<string, Entry>()
  let at = view.getUint32(end + 16, true)
  while (at + 46 <= bytes.length && view.getUint32(at, true) === 0x02014b50) {
    const nameLength = view.getUint16(at + 28, true)
    const name = new TextDecoder().decode(bytes.subarray(at + 46, at + 46 + nameLength))
    if (view.getUint16(at + 8, true) & 1) throw new Unreadable('password')
    entries.set(name.replaceAll('\\', '/'), {
      method: view.getUint16(at + 10, true),
      size: view.getUint32(at + 20, true),
      at: view.getUint32(at + 42, true),
    })
    at += 46 + nameLength + view.getUint16(at + 30, true) + view.getUint16(at + 32, true)
  }
  return { view, entries }
}

/** Opens a ZIP package, the container of Office documents. */
export const openPackage = (bytes: Uint8Array<ArrayBuffer>) => {
  const { view, entries } = directory(bytes)
  let unpacked = 0

  return {
    names: [...entries.keys()],
    /** Leaves text without content, such as empty rows, out of the limit for unpacked bytes. */
    skip(length: number) {
      unpacked -= length
    },
    /** Yields a part's text in pieces; nothing if there is no such part. */
    async *read(name: string) {
      const entry = entries.get(name)
      if (!entry) return
      if (entry.at + 30 > bytes.length || ![0, 8].includes(entry.method)) throw new Unreadable('damaged')
      const start = entry.at + 30 + view.getUint16(entry.at + 26, true) + view.getUint16(entry.at + 28, true)
      const packed = new Blob([bytes.subarray(start, start + entry.size)]).stream()
      const stream = entry.method ? packed.pipeThrough(new DecompressionStream('deflate-raw')) : packed
      const reader = stream.getReader()
      const decoder = new TextDecoder()
      try {
        for (let part = await reader.read(); !part.done; part = await reader.read()) {
          unpacked += part.value.length
          if (unpacked > maxUnpacked(bytes.length)) throw new Unreadable('unpacksHuge')
          yield decoder.decode(part.value, { stream: true })
        }
      } finally {
        // The reader may stop early, and the rest stays packed. A damaged stream has already thrown its error.
        await reader.cancel().catch(() => {})
      }
    },
  }
}

export type Package = ReturnType<typeof openPackage>
