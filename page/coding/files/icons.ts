const ICONS: Record<string, string> = {}
for (const [icon, endings] of [
  ['file-image', 'png jpg jpeg gif webp svg ico'],
  ['file-text', 'pdf md txt log'],
  ['file-code', 'js jsx ts tsx css html htm json py sh'],
]) {
  for (const ending of endings.split(' ')) ICONS[ending] = icon
}

/** The icon of a file, by the ending of its name. */
export const codeIconeArquivo = (path: string) => ICONS[path.slice(path.lastIndexOf('.') + 1).toLowerCase()] ?? 'file'
