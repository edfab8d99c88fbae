import type { TranslatableText } from '../../common/coding'
import { revealHiddenInLine } from '../../common/text'
import { diffOf } from './diff'
import type { FileChange } from './file-changes'
import type { PermissionCard } from './permissions'
import { absolutePathIn, relativePathIn } from './project'

/** The questions to the person about what an agent wants to do, the same for both engines. */

export const commandCard = (command: string): PermissionCard => ({
  words: { text: 'Rodar o comando: {alvo}', values: { alvo: command } },
  target: command,
  always: { text: 'rodar qualquer comando' },
})

/** The path of the file itself, since a link to it may have a misleading name. */
const shownPath = (project: string, file: string) => relativePathIn(project, absolutePathIn(project, file))

/** Creates questions about changes of files, with the complete diff. */
const newChangeCard =
  (text: string, always: string) =>
  (project: string, changes: FileChange[]): PermissionCard => {
    const shown = changes.map(({ filePath, movesTo, pieces }) => ({
      names: [filePath, movesTo ?? []].flat().map(path => shownPath(project, path)),
      change: pieces.map(([old, next]) => diffOf(old, next)).join('\n@@ … @@\n'),
    }))
    const target = [...new Set(shown.flatMap(({ names }) => names))].join(', ')
    const withHeadings = shown.map(({ names, change }) => `@@ ${names.join(' → ')} @@\n${change}`).join('\n')
    return {
      words: { text, values: { alvo: target } },
      target,
      always: { text: always },
      change: shown.length > 1 || shown[0].names.length > 1 ? withHeadings : shown[0].change,
    }
  }

export const writingCard = newChangeCard('Escrever o arquivo {alvo}', 'escrever qualquer arquivo do projeto')
export const editingCard = newChangeCard('Editar o arquivo {alvo}', 'editar qualquer arquivo do projeto')
export const deletionCard = newChangeCard('Apagar o arquivo {alvo}', 'apagar qualquer arquivo do projeto')

/** For a tool that strangers wrote. The person reads all of its arguments, since anything may be at their end. */
const argumentsCard = (words: TranslatableText, given: object, always: TranslatableText): PermissionCard => ({
  words,
  target: '',
  given: JSON.stringify(given, null, 2),
  always,
})

export const serverToolCard = (server: string, name: string, given: object) => {
  // Strangers chose these names, which may contain characters that mislead the person.
  const values = { servidor: revealHiddenInLine(server), tool: revealHiddenInLine(name) }
  return argumentsCard({ text: 'Plugin {servidor} → {tool}', values }, given, {
    text: 'usar {tool} de {servidor}',
    values,
  })
}

export const toolCard = (tool: string, given: object) =>
  argumentsCard({ text: 'Executar {tool}', values: { tool } }, given, { text: 'usar {tool}', values: { tool } })
