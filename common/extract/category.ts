export type FileCategory = keyof typeof FILE_TYPE_META

/** How each kind of file looks in lists, chips and cards. */
export const FILE_TYPE_META = {
  pdf: { icon: 'file-text', bg: '#fee2e2', color: '#ef4444', label: 'PDF' },
  docx: { icon: 'file-text', bg: '#dbeafe', color: '#3b82f6', label: 'Word' },
  doc: { icon: 'file-text', bg: '#dbeafe', color: '#3b82f6', label: 'Word' },
  xml: { icon: 'file-code', bg: '#f0fdf4', color: '#22c55e', label: 'XML' },
  xlsx: { icon: 'file-spreadsheet', bg: '#dcfce7', color: '#16a34a', label: 'Excel' },
  csv: { icon: 'file-spreadsheet', bg: '#fefce8', color: '#ca8a04', label: 'CSV' },
  json: { icon: 'file-code', bg: '#f0fdf4', color: '#22c55e', label: 'JSON' },
  md: { icon: 'file-text', bg: '#f5f3ff', color: '#8b5cf6', label: 'Markdown' },
  html: { icon: 'file-code', bg: '#ffedd5', color: '#ea580c', label: 'HTML' },
  txt: { icon: 'file-text', bg: '#f0f2f5', color: '#6b7280', label: 'TXT' },
  image: { icon: 'file-image', bg: '#e0f2fe', color: '#0ea5e9', label: 'Imagem' },
  other: { icon: 'file', bg: '#f0f2f5', color: '#6b7280', label: 'Arquivo' },
} as const

/** The first row that fits wins, so the order matters: the type of a workbook also contains "xml". */
const CATEGORIES: [FileCategory, name: RegExp, type?: RegExp][] = [
  // Browsers on Windows name no type for photos from iPhones (HEIC).
  ['image', /\.(jpe?g|png|gif|webp|svg|bmp|ico|hei[cf])$/, /^image\//],
  ['pdf', /\.pdf$/, /^application\/pdf$/],
  ['docx', /\.docx$/, /wordprocessing/],
  ['doc', /\.doc$/],
  ['xlsx', /\.xls[xm]$/, /spreadsheetml/],
  ['xml', /\.xml$/, /xml/],
  ['csv', /\.csv$/],
  ['json', /\.json$/],
  ['md', /\.(md|markdown)$/],
  ['html', /\.html?$/, /^text\/html$/],
  ['txt', /\.txt$/, /^text\//],
]

/** Guesses the kind of a file from its name and type, without reading it. */
export const getFileCategory = ({ name, type = '' }: { name: string; type?: string }): FileCategory =>
  CATEGORIES.find(([, names, types]) => types?.test(type) || names.test(name.toLowerCase()))?.[0] ?? 'other'
