import { services } from '../kernel/services'
import { isPrompt } from '../threads/message'
import type { Thread } from '../threads/thread'
import { listingOf } from './folder'
import { fullPath, isInside, nameOf, normalizedPath } from './paths'
import type { PathRef } from './references'

/** How much of the list of files goes with each prompt, in characters. */
const MAX_LIST_CHARS = 20_000

const CHAT_FOLDER_SYSTEM_PROMPT =
  'Você tem acesso a uma pasta de arquivos no computador da pessoa. Para ler um arquivo, responda com [READ:caminho/do/arquivo]. Quando a pessoa pedir uma alteração, proponha o código completo em um bloco Markdown. O sistema pode salvar as edições direto nos arquivos da pasta.'

/** The list of the files in the thread's folder, for the model. Upper levels come first. Empty if there are no files. */
export const getChatFolderContext = (thread: Thread) => {
  const { entries = [], isCut } = listingOf(thread) ?? {}
  if (!entries.length) return ''
  const root = `${normalizedPath(thread.folderPath!)}/`
  const lines: string[] = []
  let length = 0
  for (const { name, path, isDirectory } of entries) {
    const absolutePath = normalizedPath(path || name)
    const relativePath = absolutePath.startsWith(root) ? absolutePath.slice(root.length) : nameOf(absolutePath)
    const line = isDirectory ? `  📁 ${relativePath}/` : `  📄 ${relativePath}`
    length += line.length + 1
    if (length > MAX_LIST_CHARS) break
    lines.push(line)
  }
  if (isCut || lines.length < entries.length) lines.push('  … (a pasta tem mais do que esta lista)')
  return `\n📁 **Pasta vinculada:** \`${thread.folderPath}\`\nArquivos:\n${lines.join('\n')}\n\nPara ler um arquivo, use [READ:caminho]. Código em blocos Markdown pode ser aplicado com o botão "Aplicar".`
}

/** The paths that go with the latest prompt. */
const namedPaths = ({ messages }: Thread) => {
  const prompt = messages.findLast(isPrompt)
  return ((prompt?.pathRefs ?? []) as PathRef[]).map(({ path }) => path)
}

/** Whether a model may read a file. If others see its answers, the latest prompt has to name the file or a folder above it. */
export const mayRead = (thread: Thread, place: string) =>
  !services.coop?.isReadByOthers(thread) ||
  namedPaths(thread).some(path => isInside(fullPath(thread.folderPath!, path), place))

export const folderBriefing = (thread: Thread) => {
  if (services.coop?.isReadByOthers(thread)) return namedPaths(thread).length ? CHAT_FOLDER_SYSTEM_PROMPT : ''
  const context = getChatFolderContext(thread)
  return context && CHAT_FOLDER_SYSTEM_PROMPT + context
}
