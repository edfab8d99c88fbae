import { beginning } from '../text'
import type { FileCategory } from './category'

/** Characters that one file may give. */
export const MAX_TEXT = 4_000_000

/** What came out of a file. */
export interface DocumentText {
  /** As a model reads it; what is left out is said in its place. Null when there is no text. */
  text: string | null
  /** What the content is, whatever the name says. */
  category: FileCategory
  /** Why there is no text, or what of it is missing or unexpected: a Portuguese sentence of `REASONS`, for `t`. */
  reason?: string
}

/** The sentences that tell people about a file that didn't come out as they expect. */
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
  damagedPages: 'Algumas páginas estão danificadas e ficaram de fora.',
  partial: 'O arquivo é longo: só uma parte do texto foi lida.',
  misnamed: 'O nome do arquivo não combina com o conteúdo: ele foi lido pelo que contém.',
  endless: 'A leitura do arquivo demorou demais e foi interrompida.',
  notLoaded: 'O leitor de documentos não carregou. Recarregue a página e tente de novo.',
} as const

/** A file that can't be read, with the reason for people. */
export class Unreadable extends Error {
  constructor(readonly reason: keyof typeof REASONS) {
    super(REASONS[reason])
  }
}

/** What a reader of one format gives back. */
export interface Reading {
  text: string
  reason?: keyof typeof REASONS
}

export interface ReadingOptions {
  /** Told the part of the work that is done, from 0 to 1. */
  onProgress?: (done: number) => void
  /** How numbers and dates of workbooks are written. */
  language: string
  /** The tables of character codes that East Asian PDFs leave out: the folder that holds them, or what fetches one. */
  characterMaps: string | (new () => { fetch(asked: { filename: string }): Promise<Uint8Array> })
  /** The most pages of a PDF that are read. */
  pages?: number
}

/** Whole numbers as Portuguese text writes them. */
export const amount = (value: number) => value.toLocaleString('pt-BR')

/** A text without its line breaks. One pattern for them and the blanks around would go through long blanks again and again. */
export const inOneLine = (text: string) =>
  text
    .split('\n')
    .map(line => line.trim())
    .filter(Boolean)
    .join(' ')

/** What a document says at its end of pages that nobody read. No text is so short that this is left out. */
const LEFT = /\n+\[\.\.\. [\d.]+ páginas omitidas\]$/

/** A text's beginning, and how much of it is missing. */
export const shortened = (text: string, limit: number, length = text.length): Reading =>
  length <= limit
    ? { text }
    : {
        text: `${beginning(text, limit)}\n[... ${amount(length - limit)} de ${amount(length)} caracteres omitidos]${text.slice(-100).match(LEFT)?.[0] ?? ''}`,
        reason: 'partial',
      }
