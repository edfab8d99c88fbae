import { expect, test, vi } from 'vitest'
import { newProject } from '../project'
import { findByName } from './search'

vi.mock('../../kernel/markup', () => ({ redraw() {} }))

/** A fake engine with these folders. A name that ends in a slash is that of a folder. */
const withFolders = (folders: Record<string, string[]>) => {
  const request = async (_method: string, route: string) => {
    const names = folders[new URLSearchParams(route.split('?')[1]).get('path')!]
    if (!names) throw new Error('você não tem permissão para isto.')
    return names.map(name => ({ name: name.replace('/', ''), type: name.endsWith('/') ? 'directory' : 'file' }))
  }
  vi.stubGlobal('window', { velmoraCode: { request } })
}
const find = (term: string) => findByName(newProject('/loja'), term, () => true)

test('files are found by name, upper levels first, and unreadable folders are skipped', async () => {
  withFolders({
    '.': ['cupom/', 'fechada/', 'Cupom.ts'],
    cupom: ['fundo/', 'regras.ts'],
    'cupom/fundo': ['cupom & cia.ts'],
  })
  expect(await find('cupom')).toEqual({ achados: ['Cupom.ts', 'cupom/fundo/cupom & cia.ts'], isCut: false })
})

test('a search that stops before the last folder says so', async () => {
  const names = Array.from({ length: 400 }, (_, at) => `${at}`)
  withFolders({ '.': names.map(name => `${name}/`), ...Object.fromEntries(names.map(name => [name, ['a.ts']])) })
  const { achados, isCut } = await find('a.ts')
  // The project's own folder is one of the 300 that are searched.
  expect([achados.length, isCut]).toEqual([299, true])
})
