import { fmtNumber, t } from '../kernel/language'

const TYPES = ['md', 'txt', 'pdf', 'docx', 'html', 'htm', 'xml', 'xlsx', 'xlsm']

/** The types of files that a base accepts, as the `accept` of a file input. */
export const ACCEPTED_TYPES = TYPES.map(type => `.${type}`).join()

/** Why a base doesn't accept a file, or '' if it does. `maxMb` is the largest size. */
export const whyNotTaken = ({ name, size }: { name: string; size: number }, maxMb = 5) => {
  if (!TYPES.includes(name.slice(name.lastIndexOf('.') + 1).toLowerCase()))
    return t('Formato não suportado. Use: .md, .txt, .pdf, .docx ou .html')
  return size > maxMb * 1024 ** 2 ? t('Arquivo muito grande (máximo {n}MB).', { n: maxMb }) : ''
}

export const sizeText = (bytes: number) => {
  if (!bytes) return ''
  if (bytes < 1024) return `${bytes} B`
  return bytes < 1024 ** 2 ? `${Math.round(bytes / 1024)} KB` : `${fmtNumber(bytes / 1024 ** 2, 1)} MB`
}

/** A short name for a web page, always the same for the same address. */
export const pageName = (address: string) => {
  const { hostname, pathname } = new URL(address)
  const path = pathname
    .replace(/\/+/g, '-')
    .replace(/^-+|-+$/g, '')
    .slice(0, 40)
  return `${hostname.replace(/^www\./, '')}${path && `-${path}`}.url`
}
