import type { IconName } from '../../kernel/icon'

const ICONS: Record<string, IconName> = {}
for (const [icon, endings] of [
  ['file-image', 'png jpg jpeg gif webp svg ico'],
  ['file-text', 'pdf md txt log'],
  ['file-code', 'js jsx ts tsx css html htm json py sh'],
] as const) {
  for (const ending of endings.split(' ')) ICONS[ending] = icon
}

export const extensionOf = (path: string) => path.slice(path.lastIndexOf('.') + 1).toLowerCase()

/** The icon of a file, by the ending of its name. */
export const codeIconeArquivo = (path: string) => ICONS[extensionOf(path)] ?? 'file'
