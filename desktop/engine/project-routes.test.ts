import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { newProject } from '../fixture'
import { projectRoutes } from './project-routes'
import { newRouter } from './routes'

test('files are read and written in the folder that the request names, if it was picked', async () => {
  const [one, other] = [newProject({ 'qual.txt': 'um' }), newProject({ 'qual.txt': 'outro' })]
  const isPicked = (folder: string) => !!(one.folders.resolve(folder) ?? other.folders.resolve(folder))
  const ask = newRouter(projectRoutes({ isPicked }))
  const place = (folder: string) => `?location%5Bdirectory%5D=${encodeURIComponent(folder)}`

  const read = async (route: string) => ask('GET', `/api/fs/read/${route}`, null)
  expect(await read(`qual.txt${place(other.project)}`)).toEqual({ raw: 'outro' })
  await ask('PUT', `/api/fs/write/nova%20pasta/%C3%A9.txt${place(one.project)}`, { content: 'é' })
  expect(readFileSync(join(one.project, 'nova pasta/é.txt'), 'utf8')).toBe('é')
  const over = (from: string) => ask('PUT', `/api/fs/write/qual.txt${place(other.project)}`, { content: 'novo', from })
  await expect(over('um')).rejects.toThrow('mudou')
  expect(await read(`qual.txt${place(other.project)}`)).toEqual({ raw: 'outro' })
  await over('outro')
  expect(await read(`qual.txt${place(other.project)}`)).toEqual({ raw: 'novo' })
  await expect(read('qual.txt')).rejects.toThrow('Selecione uma pasta')
  await expect(read(`qual.txt${place(one.home)}`)).rejects.toThrow('ainda não foi escolhida')
  await expect(read(`..%2Fx${place(one.project)}`)).rejects.toThrow('Caminho fora')
})
