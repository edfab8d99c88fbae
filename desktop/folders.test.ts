import { mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, test } from 'vitest'
import { openPickedFolders } from './folders'

const home = realpathSync(mkdtempSync(join(tmpdir(), 'velmora-')))
afterAll(() => rmSync(home, { recursive: true }))

mkdirSync(join(home, 'site/src'), { recursive: true })
mkdirSync(join(home, 'site-velho'))
writeFileSync(join(home, 'site/src/a.js'), '')
symlinkSync(join(home, 'site'), join(home, 'atalho'))
symlinkSync(home, join(home, 'site/fora'))
symlinkSync(join(home, 'ainda-nada'), join(home, 'site/vazio'))

test.each([
  ['site', 'site'],
  ['site/src/a.js', 'site/src/a.js'],
  ['site/novo/b.js', 'site/novo/b.js'],
  ['site/..nome', 'site/..nome'],
  ['atalho/src', 'site/src'],
  ['', null],
  ['site-velho', null],
  ['site/../site-velho', null],
  ['site/fora/site-velho', null],
  ['site/fora/novo', null],
  ['site/vazio', null],
  ['site/vazio/novo', null],
  [`site/${'a'.repeat(300)}`, null],
])('after the folder "site" was picked, "%s" resolves to %s', (path, real) => {
  const file = join(home, 'folders.json')
  openPickedFolders(file).add(join(home, 'atalho'))
  expect(openPickedFolders(file).resolve(join(home, path))).toBe(real && join(home, real))
})

test('a relative path is never found, even if all folders are picked', () => {
  const folders = openPickedFolders(join(home, 'folders.json'))
  folders.add('/')
  expect(folders.resolve('site')).toBeNull()
})

test.each(['null', '[null]'])('folders can be picked again if the stored list is %s', noted => {
  const file = join(home, 'noted.json')
  writeFileSync(file, noted)
  const folders = openPickedFolders(file)
  folders.add(home)
  expect(folders.resolve(home)).toBe(home)
})
