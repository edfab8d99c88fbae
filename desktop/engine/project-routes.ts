import { CHANGED, type EngineHost } from '../../common/coding'
import { problemOf } from '../files'
import { listFolder, readText, writeWhole } from './project'
import type { Answers, Call } from './routes'
import { checkFolder } from './start'
import { inOrder } from './writing'

/** Characters of a file that the screen shows. */
const LONGEST = 2 * 1024 * 1024

const inWords = <Answer>(answer: Promise<Answer>) =>
  answer.catch((error): never => {
    throw new Error(problemOf(error))
  })

/** The files of projects, for the screen: those of any folder that was picked, whatever an engine works on or whether one does. */
export const projectRoutes = (host: Pick<EngineHost, 'isPicked'>): Answers => {
  // Without a name, another project's file would be read, or written over.
  const projectOf = ({ query }: Call) => checkFolder(query.get('location[directory]'), host)
  return {
    'GET /api/fs/list': call => inWords(listFolder(projectOf(call), call.query.get('path') || '.')),
    async 'GET /api/fs/read/{path}'(call) {
      const file = await inWords(readText(projectOf(call), call.path, LONGEST))
      return file.readOnly === 'cut' ? { ...file, raw: `${file.raw}\n[arquivo truncado]` } : file
    },
    async 'PUT /api/fs/write/{path}'(call) {
      const project = projectOf(call)
      const { path, body } = call
      const check = async () => {
        const isSame = body.from === undefined || (await readText(project, path, LONGEST)).raw === body.from
        if (!isSame) throw new Error(CHANGED)
      }
      await inWords(inOrder(() => writeWhole(project, path, `${body.content ?? ''}`, check)))
      return { ok: true }
    },
  }
}
