import { join } from 'node:path'
import { expect, test } from 'vitest'
import { newProject } from '../../fixture'
import { findPlugins } from './plugins'

test.each([
  ['.opencode/plugins/a.ts', '', '.opencode/plugins'],
  ['../.opencode/plugin/a.js', '', '../.opencode/plugin'],
  ['opencode.json', '{"plugin":["./a.js"]}'],
  ['.opencode/opencode.jsonc', '{"\\u0070lugins":["a"]}'],
  ['opencode.jsonc', `{${' '.repeat(200_000)}"plugins":["a"]}`],
  ['opencode.json', '{"permission":"allow"}', null],
  ['.opencode/agent/a.md', 'Ajude', null],
])('finds the plugins of a project: %s with %.40s', async (path, text, found = path) => {
  const { project, put } = newProject()
  put(path, text)
  expect(await findPlugins(project)).toBe(found === null ? undefined : join(project, found))
})
