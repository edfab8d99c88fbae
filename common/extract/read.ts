import { type FileCategory, getFileCategory } from './category'
import { readCSV } from './csv'
import {
  type DocumentText,
  MAX_TEXT,
  REASONS,
  type ReadingOptions,
  type ReadResult,
  shortened,
  Unreadable,
} from './document'
import { DOCX_BODY, readDOCX } from './docx'
import { decodeText, isBinary } from './encoding'
import { readHTML } from './html'
import { readJSON } from './json'
import { readXML } from './xml'
import { openPackage } from './zip'

type Bytes = Uint8Array<ArrayBuffer>

const TEXT_READERS: Partial<Record<FileCategory, (text: string, name: string) => ReadResult>> = {
  csv: readCSV,
  json: readJSON,
  html: readHTML,
  xml: readXML,
}

const startsWith = (bytes: Bytes, ...start: number[]) => start.every((byte, at) => bytes[at] === byte)

type Signs = [sign: string, reason: keyof typeof REASONS][]

/** Old Office files and encrypted new ones share a container format, whose directory names the content. */
const OLD_OFFICE: Signs = [
  ['EncryptedPackage', 'password'],
  ['WordDocument', 'oldWord'],
  ['PowerPoint Document', 'slides'],
  ['Workbook', 'oldExcel'],
  ['Book', 'oldExcel'],
]

const UNREADABLE_PACKAGES: Signs = [
  ['xl/workbook.bin', 'binaryExcel'],
  ['ppt/presentation.xml', 'slides'],
  ['mimetype', 'openDocument'],
]

/** Large readers are loaded when a file needs one. That fails without a network, or after an update of the page. */
const loadReader = <Part>(loading: Promise<Part>) =>
  loading.catch(() => {
    throw new Unreadable('notLoaded')
  })

const readPackage = async (bytes: Bytes, name: string, options: ReadingOptions) => {
  const pack = openPackage(bytes)
  const { names } = pack
  if (names.some(part => DOCX_BODY.test(part))) return { category: 'docx' as const, ...(await readDOCX(pack, options)) }
  if (names.includes('xl/workbook.xml')) {
    // Loaded only here, since its date formats of dozens of countries take long to start.
    const { readXLSX } = await loadReader(import('./xlsx'))
    return { category: 'xlsx' as const, ...(await readXLSX(pack, name, options)) }
  }
  throw new Unreadable(UNREADABLE_PACKAGES.find(([part]) => names.includes(part))?.[1] ?? 'archive')
}

/** Reads a file by its content. Its name only tells kinds of text apart. */
const read = async (
  bytes: Bytes,
  name: string,
  category: FileCategory,
  options: ReadingOptions,
): Promise<ReadResult & { category: FileCategory }> => {
  if (!bytes.length) throw new Unreadable('empty')
  if (startsWith(bytes, 0x50, 0x4b, 3, 4)) return readPackage(bytes, name, options)
  const latin = new TextDecoder('latin1')
  if (startsWith(bytes, 0xd0, 0xcf, 0x11, 0xe0)) {
    const names = latin.decode(bytes).replaceAll('\0', '')
    throw new Unreadable(OLD_OFFICE.find(([part]) => names.includes(part))?.[1] ?? 'noText')
  }
  if (latin.decode(bytes.subarray(0, 1024)).includes('%PDF-')) {
    // Loaded only here: it is larger than all other readers together.
    const { readPDF } = await loadReader(import('./pdf'))
    return { category: 'pdf', ...(await readPDF(bytes, options)) }
  }
  const text = decodeText(bytes)
  if (isBinary(text)) throw new Unreadable(['pdf', 'docx', 'xlsx'].includes(category) ? 'damaged' : 'noText')
  if (text.startsWith('{\\rtf')) throw new Unreadable('openDocument')
  const kind = !/\.(pdf|docx?|xls[xm]?)$/i.test(name)
    ? category
    : /^\s*<(!doctype html|html|head|meta|table)\b/i.test(text)
      ? 'html'
      : 'txt'
  return { category: kind, ...(TEXT_READERS[kind]?.(text, name) ?? { text }) }
}

const bytesOf = async (file: File) => {
  try {
    return new Uint8Array(await file.arrayBuffer())
  } catch {
    // The file was moved, changed or deleted after the person had picked it.
    throw new Unreadable('gone')
  }
}

/** Reads a file's text, or returns the reason why it has none. */
export const readDocument = async (file: File, options: ReadingOptions): Promise<DocumentText> => {
  const category = getFileCategory(file)
  try {
    const reading = await read(await bytesOf(file), file.name, category, options)
    const { text, reason = reading.reason } = shortened(reading.text, MAX_TEXT)
    const why = reason ?? (['other', reading.category].includes(category) ? undefined : 'misnamed')
    return { text, category: reading.category, ...(why && { reason: REASONS[why] }) }
  } catch (error) {
    if (!(error instanceof Unreadable)) console.warn(file.name, error)
    return { text: null, category, reason: error instanceof Unreadable ? error.message : REASONS.damaged }
  }
}
