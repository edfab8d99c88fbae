import { type EngineHost, FILE_CHANGED } from '../../common/coding'
import { fileErrorMessage } from '../files'
import { queueChange } from './file-changes'
import { listFolder, readProjectFile, writeProjectFile } from './project'
import type { RouteHandlers, RouteRequest } from './routes'
import { checkFolder } from './start-config'

/** The most characters of a file that the page shows. */
const MAX_SHOWN_CHARS = 2 * 1024 * 1024

const withErrorMessage = <Answer>(answer: Promise<Answer>) =>
  answer.catch((error): never => {
    throw new Error(fileErrorMessage(error))
  })

/** Gives the page the files of any folder that was picked, even if no engine works there. */
export const projectRoutes = (host: Pick<EngineHost, 'isPicked'>): RouteHandlers => {
  // With a default folder, a request could read or overwrite the file of another project.
  const projectOf = ({ query }: RouteRequest) => checkFolder(query.get('location[directory]'), host)
  return {
    'GET /api/fs/list': call => withErrorMessage(listFolder(projectOf(call), call.query.get('path') || '.')),
    async 'GET /api/fs/read/{path}'(call) {
      const file = await withErrorMessage(readProjectFile(projectOf(call), call.path, MAX_SHOWN_CHARS))
      return file.readOnly === 'cut' ? { ...file, raw: `${file.raw}\n[arquivo truncado]` } : file
    },
    async 'PUT /api/fs/write/{path}'(call) {
      const project = projectOf(call)
      const { path, body } = call
      const check = async () => {
        const isSame =
          body.from === undefined || (await readProjectFile(project, path, MAX_SHOWN_CHARS)).raw === body.from
        if (!isSame) throw new Error(FILE_CHANGED)
      }
      await withErrorMessage(queueChange(() => writeProjectFile(project, path, `${body.content ?? ''}`, check)))
      return { ok: true }
    },
  }
}
