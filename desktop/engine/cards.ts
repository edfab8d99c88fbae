import type { Words } from '../../common/coding'
import { undisguisedLine } from '../../common/text'
import type { Asking } from './asking'
import { changeOf } from './change'
import { pathIn, placeIn } from './project'
import type { Change } from './writing'

/** The questions to the person about what an agent wants to do, the same for both engines. */

export const runCard = (command: string): Asking => ({
  words: { text: 'Rodar o comando: {alvo}', values: { alvo: command } },
  target: command,
  always: { text: 'rodar qualquer comando' },
})

/** The path of the file itself, since a link to it may have a misleading name. */
const nameOf = (project: string, file: string) => pathIn(project, placeIn(project, file))

/** Creates questions about changes of files, with the complete diff. */
const changeCard =
  (text: string, always: string) =>
  (project: string, changes: Change[]): Asking => {
    const shown = changes.map(({ filePath, movesTo, pieces }) => ({
      names: [filePath, movesTo ?? []].flat().map(path => nameOf(project, path)),
      change: pieces.map(([old, next]) => changeOf(old, next)).join('\n@@ … @@\n'),
    }))
    const target = [...new Set(shown.flatMap(({ names }) => names))].join(', ')
    const headed = shown.map(({ names, change }) => `@@ ${names.join(' → ')} @@\n${change}`).join('\n')
    return {
      words: { text, values: { alvo: target } },
      target,
      always: { text: always },
      change: shown.length > 1 || shown[0].names.length > 1 ? headed : shown[0].change,
    }
  }

export const writeCard = changeCard('Escrever o arquivo {alvo}', 'escrever qualquer arquivo do projeto')
export const editCard = changeCard('Editar o arquivo {alvo}', 'editar qualquer arquivo do projeto')
export const deleteCard = changeCard('Apagar o arquivo {alvo}', 'apagar qualquer arquivo do projeto')

/** For a tool that strangers wrote. The person reads all of its arguments, since anything may be at their end. */
const otherCard = (words: Words, given: object, always: Words): Asking => ({
  words,
  target: '',
  given: JSON.stringify(given, null, 2),
  always,
})

export const serverCard = (server: string, name: string, given: object) => {
  // Strangers chose these names, which may contain characters that mislead the person.
  const values = { servidor: undisguisedLine(server), tool: undisguisedLine(name) }
  return otherCard({ text: 'Plugin {servidor} → {tool}', values }, given, { text: 'usar {tool} de {servidor}', values })
}

export const toolCard = (tool: string, given: object) =>
  otherCard({ text: 'Executar {tool}', values: { tool } }, given, { text: 'usar {tool}', values: { tool } })
