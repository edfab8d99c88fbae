import { CHANGED, type EngineHost } from '../../common/coding'
import { problemOf } from '../files'
import { listFolder, readText, writeWhole } from './project'
import type { Answers, Call } from './routes'
import { checkFolder } from './start'
import { inOrder } from './writing'

/** The most characters of a file that the page shows. */
const LONGEST = 2 * 1024 * 1024

const inWords = <Answer>(answer: Promise<Answer>) =>
  answer.catch((error): never => {
    throw new Error(problemOf(error))
  })

/** Gives the page the files of any folder that was picked, even if no engine works there. */
export const projectRoutes = (host: Pick<EngineHost, 'isPicked'>): Answers => {
  // With a default folder, a request could read or overwrite the file of another project.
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
