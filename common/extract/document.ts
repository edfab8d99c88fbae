import { beginning } from '../text'
import type { FileCategory } from './category'

/** The most characters that are taken from one file. */
export const MAX_TEXT = 4_000_000

/** The result of reading a file. */
export interface DocumentText {
  /** The text for a model, with a note wherever something is left out. Null if there is none. */
  text: string | null
  /** The kind of file by its content, or by its name if it couldn't be read. */
  category: FileCategory
  /** Why there is no text, or what is missing or unexpected in it: one of `REASONS`, to be translated by `t`. */
  reason?: string
}

/** What people read about a file that couldn't be read, was read only in part, or has a misleading name. */
export const REASONS = {
  empty: 'O arquivo está vazio.',
  huge: 'O arquivo é grande demais: o limite é 100 MB.',
  unpacksHuge: 'O arquivo é pequeno, mas seu conteúdo passa do limite de leitura.',
  password: 'O arquivo está protegido por senha. Remova a senha e adicione-o de novo.',
  gone: 'O arquivo não pôde ser aberto. Ele foi movido ou apagado?',
  damaged: 'O arquivo está danificado e não pôde ser lido.',
  oldWord: '.doc antigo não suportado — converta para .docx',
  oldExcel: '.xls antigo não suportado — converta para .xlsx',
  binaryExcel: '.xlsb não suportado — converta para .xlsx',
  slides: 'Apresentações não podem ser lidas — exporte para PDF.',
  openDocument: 'Este formato não pode ser lido — salve como .docx, .xlsx ou PDF.',
  archive: 'Arquivos compactados não podem ser lidos — adicione os documentos que estão dentro.',
  noText: 'Este tipo de arquivo não tem texto que possa ser lido.',
  noPicture: 'Esta imagem não pode ser aberta — converta para JPG ou PNG.',
  onlyPictures: 'As páginas deste PDF são imagens, sem texto que possa ser lido.',
  mostlyPictures: 'A maioria das páginas deste PDF são imagens, sem texto que possa ser lido.',
  damagedPages: 'Algumas páginas estão danificadas e ficaram de fora.',
  partial: 'O arquivo é longo: só uma parte do texto foi lida.',
  misnamed: 'O nome do arquivo não combina com o conteúdo: ele foi lido pelo que contém.',
  endless: 'A leitura do arquivo demorou demais e foi interrompida.',
  notLoaded: 'O leitor de documentos não carregou. Recarregue a página e tente de novo.',
} as const

export class Unreadable extends Error {
  constructor(readonly reason: keyof typeof REASONS) {
    super(REASONS[reason])
  }
}

/** What the reader of one format returns. */
export interface ReadResult {
  text: string
  reason?: keyof typeof REASONS
}

export interface ReadingOptions {
  /** Called with the share of the work that is done, from 0 to 1. */
  onProgress?: (done: number) => void
  /** The locale in which the numbers and dates of workbooks are written. */
  language: string
  /** The character maps that East Asian PDFs need but don't contain: their folder, or a class that loads one. */
  characterMaps: string | (new () => { fetch(asked: { filename: string }): Promise<Uint8Array> })
  /** The most pages of a PDF that are read. */
  pages?: number
}

/** Formats a number for the Portuguese notes in a text. */
export const formatNumber = (value: number) => value.toLocaleString('pt-BR')

/** Joins the lines of a text. A single regex for line breaks with the blanks around them would take quadratic time. */
export const inOneLine = (text: string) =>
  text
    .split('\n')
    .map(line => line.trim())
    .filter(Boolean)
    .join(' ')

const RAISED_DIGITS = '⁰¹²³⁴⁵⁶⁷⁸⁹'

/** A raised text as it is written in plain text. Without this, 10⁶ would read as 106. Letters stay as they are. */
export const superscript = (text: string) =>
  /^\s*[\d+−-]+\s*$/.test(text)
    ? text.replace(/[\d+−-]/g, sign => RAISED_DIGITS[Number(sign)] ?? (sign === '+' ? '⁺' : '⁻'))
    : text

/** Matches the note about skipped pages at the end of a text, which stays when the text is cut. */
const SKIPPED_PAGES_NOTE = /\n+\[\.\.\. [\d.]+ páginas omitidas\]$/

/** Cuts a text to `limit` characters, with a note about what is missing. */
export const shortened = (text: string, limit: number, length = text.length): ReadResult =>
  length <= limit
    ? { text }
    : {
        text: `${beginning(text, limit)}\n[... ${formatNumber(length - limit)} de ${formatNumber(length)} caracteres omitidos]${text.slice(-100).match(SKIPPED_PAGES_NOTE)?.[0] ?? ''}`,
        reason: 'partial',
      }
