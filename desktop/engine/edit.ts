import { failure } from './failure'
import { readWhole } from './project'

/** Files with the line ends of Windows have them also where a model writes simple ones. */
const withLineEnds = (text: string) => text.replaceAll(/\r?\n/g, '\r\n')

export interface Edit {
  filePath: string
  oldText: string
  newText: string
}

/** What a file becomes by an edit. It fails where it isn't clear what to change: in one place, or in `all`. */
export const edited = async (project: string, { filePath, oldText, newText }: Edit, all = false) => {
  if (!oldText) throw new Error('oldText vazio.')
  const before = await readWhole(project, filePath)
  const isWindows = !before.includes(oldText) && before.includes('\r\n')
  const [old, next] = isWindows ? [oldText, newText].map(withLineEnds) : [oldText, newText]
  const parts = before.split(old)
  const n = parts.length - 1
  if (!n) {
    throw failure(
      { text: 'O trecho a trocar não está no arquivo.' },
      `Trecho não encontrado em ${filePath} — releia o arquivo e copie o texto exato.`,
    )
  }
  if (n > 1 && !all) {
    throw failure(
      { text: 'O trecho a trocar aparece {n} vezes no arquivo.', values: { n } },
      `Trecho aparece ${n} vezes em ${filePath} — inclua mais contexto para ficar único.`,
    )
  }
  return parts.join(next)
}
