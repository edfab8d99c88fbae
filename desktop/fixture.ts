import { mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterAll } from 'vitest'
import { openPickedFolders } from './folders'

/** For tests: a project folder with these files, which was picked. Its parent folder `home` wasn't. */
export const newProject = (files: Record<string, string> = {}) => {
  const home = realpathSync(mkdtempSync(join(tmpdir(), 'velmora-')))
  afterAll(() => rmSync(home, { recursive: true, force: true }))
  const project = join(home, 'projeto')
  const put = (path: string, text: string) => {
    mkdirSync(dirname(join(project, path)), { recursive: true })
    writeFileSync(join(project, path), text)
  }
  mkdirSync(project)
  for (const [path, text] of Object.entries(files)) put(path, text)
  const folders = openPickedFolders(join(home, 'folders.json'))
  folders.add(project)
  return { home, project, put, folders }
}
