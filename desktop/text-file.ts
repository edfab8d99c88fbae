import { createHash } from 'node:crypto'
import { decode, decodeText, isBinary } from '../common/extract/encoding'
import { diffOf } from './engine/diff'
import { withFormatOf } from './engine/edit'
import { readStart } from './files'

/** How much of a file the page gets, in bytes: more than it passes on to a model. */
const MAX_BYTES = 1024 * 1024

/** A text's hash. It is sent back with a new text, to check that nobody has changed the file meanwhile. */
const versionOf = (text: string) => createHash('sha256').update(text).digest('hex')

/** The beginning of a file as a text, whatever its encoding. */
export const readTextFile = async (path: string) => {
  const start = await readStart(path, MAX_BYTES + 1)
  const bytes = start.subarray(0, MAX_BYTES)
  const text = decodeText(bytes)
  return { bytes, text, isPart: start.length > MAX_BYTES, isBinary: isBinary(text), version: versionOf(text) }
}

/** Encodes a text; null if the encoding lacks some of its characters. */
type Encode = (text: string) => Buffer | null

/** An encoding with one byte for each character. */
const singleByteEncoder = (encoding: string): Encode => {
  const bytes = new Map(Array.from({ length: 256 }, (_, byte) => [decode(Uint8Array.of(byte), encoding), byte]))
  return text => {
    const encoded = Array.from(text, letter => bytes.get(letter) ?? -1)
    return encoded.includes(-1) ? null : Buffer.from(encoded)
  }
}

const ENCODINGS: Encode[] = [
  text => Buffer.from(text),
  text => Buffer.from(text, 'utf16le'),
  text => Buffer.from(text, 'utf16le').swap16(),
  singleByteEncoder('windows-1252'),
  singleByteEncoder('windows-1251'),
]

/** Encodes a new text in the encoding of the old one: the first that turns the old text into its bytes again. */
const encodeLike = ({ bytes, text }: { bytes: Buffer; text: string }, newText: string) => {
  for (const marker of ['', '\ufeff']) {
    const encode = ENCODINGS.find(encode => encode(marker + text)?.equals(bytes))
    if (encode) return encode(marker + newText)
  }
}

/** A new text for a file, and the one that it replaces. */
interface Replacement {
  bytes: Buffer
  /** The version of the old text; null if there is no file yet. */
  from: string | null
  /** The difference between both texts, as a diff. */
  change?: string
  /** The version of the new text. */
  version: string
}

/** Gives a new text the line ends and the encoding of the file. Throws if the encoding lacks a character. */
export const replacementFor = async (path: string, text: string): Promise<Replacement> => {
  const old = await readTextFile(path).catch(error => {
    if (error.code === 'ENOENT') return null
    throw error
  })
  if (!old) return { bytes: Buffer.from(text), from: null, version: versionOf(text) }
  if (old.isPart || old.isBinary) {
    throw new Error('este arquivo é binário, ou longo demais para ser comparado.\n\nSalve com outro nome.')
  }
  const newText = withFormatOf(old.text, text)
  const bytes = encodeLike(old, newText)
  if (!bytes || decodeText(bytes) !== newText) {
    throw new Error(
      'o novo texto não cabe na codificação deste arquivo.\n\nSalve o arquivo em UTF-8 no seu editor, e aplique de novo.',
    )
  }
  return { bytes, from: old.version, change: diffOf(old.text, newText), version: versionOf(newText) }
}
