import { t } from '../kernel/language'

const LARGEST = 5 * 1024 * 1024
const TYPES = ['md', 'txt', 'pdf', 'docx', 'html', 'htm', 'xml', 'xlsx', 'xlsm']

/** The types that a base takes, as a file picker reads them. */
export const ACCEPTED = TYPES.map(type => `.${type}`).join()

/** Why a base doesn't take a file; empty when it does. */
export const refusalOf = ({ name, size }: { name: string; size: number }) => {
  if (!TYPES.includes(name.slice(name.lastIndexOf('.') + 1).toLowerCase()))
    return t('Formato não suportado. Use: .md, .txt, .pdf, .docx ou .html')
  return size > LARGEST ? t('Arquivo muito grande (máximo 5MB).') : ''
}

export const sizeText = (bytes: number) => {
  if (!bytes) return ''
  if (bytes < 1024) return `${bytes} B`
  return bytes < 1024 ** 2 ? `${Math.round(bytes / 1024)} KB` : `${(bytes / 1024 ** 2).toFixed(1)} MB`
}

/** A short, steady name for the page at an address. */
export const pageName = (address: string) => {
  const { hostname, pathname } = new URL(address)
  const path = pathname
    .replace(/\/+/g, '-')
    .replace(/^-+|-+$/g, '')
    .slice(0, 40)
  return `${hostname.replace(/^www\./, '')}${path && `-${path}`}.url`
}
