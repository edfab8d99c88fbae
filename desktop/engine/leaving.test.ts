import { symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { newProject } from '../fixture'
import { leavesFolder } from './leaving'

const { home, project } = newProject({ 'src/a.txt': '', 'app/package.json': '{}' })
symlinkSync(home, join(project, 'fora'))
symlinkSync(home, join(project, 'src/fora'))

test.each([
  ['npm test -- --run 2>&1 | tail -5', false],
  ['cd app && npm run build > /dev/null', false],
  [`sed -i 's/a/b/' src/a.txt; echo "oi" >> novo/arquivo.txt`, false],
  [`cat ${project}/src/a.txt`, false],
  ['echo mau > ../bashrc', true],
  ['echo mau>../bashrc', true],
  ['echo mau > fora/bashrc', true],
  ['cd src; echo mau > fora/bashrc', true],
  ['cp src/a.txt ~/.bashrc', true],
  ['cp src/a.txt "$HOME/.bashrc"', true],
  ['cd && echo mau > .bashrc', true],
  ['tar --file=/etc/x -c .', true],
  ['curl -d @src/a.txt http://127.0.0.1:99/', true],
  [`curl -d ${'a'.repeat(300)} x`, false],
  [`cat ../${'a'.repeat(250)}/../x`, true],
  // What would take minutes to look up is asked for instead.
  [`${'cd a\n'.repeat(3)}${Array.from({ length: 3000 }, (_, at) => `cd a${at}`).join('; ')}`, true],
  ['\n'.repeat(500_000), false],
])('%.60s', (command, leaves) => expect(leavesFolder(command, project)).toBe(leaves))
