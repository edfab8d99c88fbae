import { resolve } from 'node:path'
import { problemOf } from '../files'
import { listFolder, readText, writeWhole } from './project'
import type { Answers, Call } from './routes'

/** Characters of a file that the screen shows. */
const LONGEST = 2 * 1024 * 1024

const inWords = <Answer>(answer: Promise<Answer>) =>
  answer.catch((error): never => {
    throw new Error(problemOf(error))
  })

/** The files of a project, for the screen. `folders` are those that an engine works in, the one that is meant without a name first. */
export const projectRoutes = (folders: () => string[]): Answers => {
  const projectOf = ({ query }: Call) => {
    const asked = query.get('location[directory]')
    const found = asked === null ? folders()[0] : folders().find(folder => resolve(folder) === resolve(asked))
    // Another project's file of that name would be read, or written over.
    if (!found) throw new Error('Selecione uma pasta de trabalho válida.')
    return found
  }
  return {
    'GET /api/fs/list': call => inWords(listFolder(projectOf(call), call.query.get('path') || '.')),
    async 'GET /api/fs/read/{path}'(call) {
      const file = await inWords(readText(projectOf(call), call.path, LONGEST))
      return file.readOnly === 'cut' ? { ...file, raw: `${file.raw}\n[arquivo truncado]` } : file
    },
    async 'PUT /api/fs/write/{path}'(call) {
      await inWords(writeWhole(projectOf(call), call.path, `${call.body.content ?? ''}`))
      return { ok: true }
    },
  }
}
