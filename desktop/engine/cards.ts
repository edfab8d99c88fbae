import { stat } from 'node:fs/promises'
import type { ProjectFile, Words } from '../../common/coding'
import { undisguisedLine } from '../../common/text'
import type { Asking } from './asking'
import { changeOf } from './change'
import { pathIn, placeIn, readText } from './project'

/** How the person is asked for what an agent does, whichever engine it works in. */

export const runCard = (command: string): Asking => ({
  words: { text: 'Rodar o comando: {alvo}', values: { alvo: command } },
  target: command,
  always: { text: 'rodar qualquer comando' },
})

/** A file by its own name: a link to it may have any other. */
const nameOf = (project: string, file: string) => pathIn(project, placeIn(project, file))

/** `change` is as a diff has it. */
export const editCard = (project: string, files: string[], change: string): Asking => {
  const target = files.map(file => nameOf(project, file)).join(', ')
  return {
    words: { text: 'Editar o arquivo {alvo}', values: { alvo: target } },
    target,
    always: { text: 'editar qualquer arquivo do projeto' },
    change,
  }
}

/** Characters of a file that a person sees go. */
const SHOWN = 1024 * 1024

/** What a file holds before it is written; nothing where there is none yet. */
export const presentText = (project: string, path: string): Promise<ProjectFile> =>
  readText(project, path, SHOWN).catch(error => {
    if (error.code === 'ENOENT') return { raw: '' }
    throw error
  })

const lossOf = async (project: string, path: string): Promise<Words> => {
  const kilobytes = Math.ceil((await stat(placeIn(project, path))).size / 1024)
  const tamanho = kilobytes < 1024 ? `${kilobytes} KB` : `${Math.round(kilobytes / 1024)} MB`
  return {
    text: 'Substitui o que está no arquivo agora: {tamanho}, que não dá para mostrar aqui.',
    values: { tamanho },
  }
}

/** For a file that gets a whole new text. */
export const writeCard = async (project: string, file: string, content: string): Promise<Asking> => {
  const { raw, readOnly } = await presentText(project, file)
  const isShown = readOnly !== 'binary' && readOnly !== 'cut'
  const target = nameOf(project, file)
  return {
    words: { text: 'Escrever o arquivo {alvo}', values: { alvo: target } },
    target,
    always: { text: 'escrever qualquer arquivo do projeto' },
    change: changeOf(isShown ? raw : '', content),
    replaces: isShown ? undefined : await lossOf(project, file),
  }
}

/** For a tool of somebody else's. Whoever allows it has read all that it gets: anything may stand at its end. */
const otherCard = (words: Words, given: object, always: Words): Asking => ({
  words,
  target: '',
  given: JSON.stringify(given, null, 2),
  always,
})

export const serverCard = (server: string, name: string, given: object) => {
  // Others chose these names.
  const values = { servidor: undisguisedLine(server), tool: undisguisedLine(name) }
  return otherCard({ text: 'Plugin {servidor} → {tool}', values }, given, { text: 'usar {tool} de {servidor}', values })
}

export const toolCard = (tool: string, given: object) =>
  otherCard({ text: 'Executar {tool}', values: { tool } }, given, { text: 'usar {tool}', values: { tool } })
