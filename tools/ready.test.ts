import { spawnSync } from 'node:child_process'
import { cpSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, expect, test } from 'vitest'

const folder = mkdtempSync(join(tmpdir(), 'velmora-update-'))
afterEach(() => rmSync(folder, { recursive: true }))

test('starts the old version if the packages of an update can’t be fetched', () => {
  const write = (path: string, text: string) => {
    mkdirSync(join(folder, path, '..'), { recursive: true })
    writeFileSync(join(folder, path), text)
  }
  for (const name of ['start', 'ready']) cpSync(`tools/${name}.mjs`, join(folder, `tools/${name}.mjs`))
  write('node_modules/old/index.js', 'export const version = 1')
  write('node_modules/old/package.json', '{"type":"module"}')
  write('dist/.made-from', 'the version before')
  write('dist/service/main.js', 'import { version } from "old"; console.log("Version", version, "runs")')
  write('package.json', '{"type":"module","dependencies":{"next":"1.0.0"}}')
  const next = { version: '1.0.0', resolved: 'http://127.0.0.1:9/next.tgz', integrity: 'sha512-AAAA' }
  const packages = { '': { dependencies: { next: '1.0.0' } }, 'node_modules/next': next }
  write('package-lock.json', JSON.stringify({ lockfileVersion: 3, packages }))

  const env = { ...process.env, npm_config_fetch_retries: '0' }
  const { stdout } = spawnSync(process.execPath, ['tools/start.mjs'], { cwd: folder, env, encoding: 'utf8' })
  expect(stdout).toContain('Version 1 runs')
})
