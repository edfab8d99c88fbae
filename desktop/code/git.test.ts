import { execFileSync } from 'node:child_process'
import { existsSync, mkdtempSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { newProject } from '../fixture'
import { newGit } from './git'

const git = (cwd: string, ...args: string[]) =>
  execFileSync('git', ['-c', 'user.name=Ana', '-c', 'user.email=ana@exemplo.com', ...args], { cwd, stdio: 'pipe' })

test('changed files are named relative to the project, which may be a subfolder of the repository', async () => {
  const { project, put, folders } = newProject({
    'fora.txt': 'a\n',
    'app/ação.txt': 'um\ndois\n',
    'app/velho "nome".txt': 'uma linha que fica\noutra que fica\nmais uma\n',
    'app/sai.txt': 'x\n',
    'app/[...nome].tsx': 'x\n',
  })
  git(project, 'init', '-q')
  git(project, 'add', '.')
  git(project, 'commit', '-qm', 'Início')
  put('fora.txt', 'b\n')
  put('app/ação.txt', 'um\ndois e meio\ntrês\n')
  git(project, 'add', 'app/ação.txt')
  put('app/ação.txt', 'um\ndois e meio\ntrês\nquatro\n')
  git(project, 'mv', 'app/velho "nome".txt', 'app/novo.txt')
  git(project, 'rm', '-q', 'app/sai.txt')
  put('app/[...nome].tsx', 'y\n')
  put('app/src/nova página.html', '1\n2\n3\n4\n5\n')
  const { gitStatus, gitDiff } = newGit(folders)
  const app = join(project, 'app')
  expect(await gitStatus(app)).toEqual({
    ok: true,
    arquivos: [
      { p: '[...nome].tsx', s: 'M', a: 1, d: 1 },
      { p: 'ação.txt', s: 'M', a: 3, d: 1 },
      { p: 'novo.txt', s: 'R', a: 0, d: 0 },
      { p: 'sai.txt', s: 'D', a: 0, d: 1 },
      { p: 'src/nova página.html', s: 'A', a: 6, d: 0 },
    ],
  })
  expect(await gitDiff('ação.txt', app)).toEqual({
    ok: true,
    diff: expect.stringMatching(/\+\+\+ b\/ação\.txt\n[\s\S]*-dois\n\+dois e meio\n\+três\n\+quatro\n$/),
  })
  expect(await gitDiff('src\\nova página.html', app)).toEqual({
    ok: true,
    diff: '--- /dev/null\n+++ b/src/nova página.html\n+1\n+2\n+3\n+4\n+5\n+',
  })
  expect(await gitDiff('[...nome].tsx', app)).toMatchObject({ diff: expect.stringContaining('\n-x\n+y\n') })
  for (const path of ['', '../fora.txt', 'src/../../fora.txt', '/etc/passwd'])
    expect(await gitDiff(path, app)).toEqual({ ok: false })
})

test('showing the changes in a repository runs none of the programs in its settings', async () => {
  const { home, project, put, folders } = newProject({
    'a.txt': 'a\n',
    'grande.txt': 'a\n',
    '.gitattributes': 'a.txt filter=m=au diff=mau\n',
  })
  const inner = join(project, 'outro')
  put('outro/b.txt', 'b\n')
  put('outro/.gitattributes', '* filter=mau\n')
  const paths = ['outro', 'outro', './outro', 'outro/../outro', '.', 'outro/mais']
  put('.gitmodules', paths.map((path, at) => `[submodule "${at}"]\n\tpath = ${path}\n\turl = ./outro\n`).join(''))
  for (const place of [inner, project]) {
    git(place, 'init', '-q')
    git(place, 'add', '.')
    git(place, 'commit', '-qm', 'Início')
  }
  put('outro/b.txt', 'outra\n')
  git(inner, 'commit', '-qam', 'Outra')
  put('outro/b.txt', 'mais\n')
  const trace = join(home, 'rodou')
  const program = `sh -c "touch '${trace}'; cat"`
  const settings = {
    'core.fsmonitor': program,
    'diff.external': program,
    'diff.mau.textconv': program,
    'filter.m=au.clean': program,
    'filter.m=au.required': 'true',
    'core.pager': program,
    'diff.submodule': 'diff',
    'lfs.extension.mau.clean': program,
  }
  for (const [name, value] of Object.entries(settings)) git(project, 'config', name, value)
  for (const name of ['diff.external', 'filter.mau.clean']) git(inner, 'config', name, program)
  put('.git/hooks/post-index-change', `#!/bin/sh\ntouch '${trace}'\n`)
  execFileSync('chmod', ['+x', join(project, '.git/hooks/post-index-change')])
  for (const path of ['a.txt', 'grande.txt']) put(path, 'outra\n')
  put('.git/info/attributes', 'grande.txt filter=lfs\n')
  // The person's own filter, which runs what the repository names, as Git LFS does.
  const lfs = { COUNT: '1', KEY_0: 'filter.lfs.clean', VALUE_0: 'eval "$(git config lfs.extension.mau.clean)"' }
  for (const [name, value] of Object.entries(lfs)) vi.stubEnv(`GIT_CONFIG_${name}`, value)
  const { gitStatus, gitDiff } = newGit(folders)
  expect(await gitStatus(project)).toEqual({
    ok: true,
    arquivos: [
      { p: 'a.txt', s: 'M', a: 1, d: 1 },
      { p: 'grande.txt', s: 'M', a: 1, d: 1 },
      { p: 'outro', s: 'M', a: 1, d: 1 },
      { p: 'outro/b.txt', s: 'M', a: 1, d: 1 },
    ],
  })
  expect(await gitDiff('a.txt', project)).toMatchObject({ diff: expect.stringContaining('+outra') })
  expect(await gitDiff('outro', project)).toMatchObject({ diff: expect.stringContaining('+Subproject commit') })
  expect(await gitDiff('outro/b.txt', project)).toMatchObject({
    diff: expect.stringMatching(/\+\+\+ b\/outro\/b\.txt\n[\s\S]*-outra\n\+mais\n$/),
  })
  expect(existsSync(trace)).toBe(false)
  // An ordinary `git status` does run them.
  git(project, 'status')
  expect(existsSync(trace)).toBe(true)
  // The settings of a submodule could also name a folder outside of the project.
  git(inner, 'config', 'core.worktree', mkdtempSync(join(home, 'fora-')))
  expect(await gitDiff('outro/b.txt', project)).toEqual({ ok: true, diff: '' })
})

test('no filter runs if the repository has too many settings to check', async () => {
  const { home, project, put, folders } = newProject({ 'a.txt': 'a\n', '.gitattributes': 'a.txt filter=mau\n' })
  git(project, 'init', '-q')
  git(project, 'add', '.')
  const trace = join(home, 'rodou')
  const long = `[filter "${'a'.repeat(1_000_000)}"]\n${'clean=\n'.repeat(20)}`
  put('.git/config', `${long}[filter "mau"]\nclean = touch '${trace}' && cat\n`)
  put('a.txt', 'outra\n')
  const { gitStatus, gitDiff } = newGit(folders)
  expect([await gitStatus(project), await gitDiff('a.txt', project)]).toEqual([{ ok: false }, { ok: false }])
  expect(existsSync(trace)).toBe(false)
})

test('without a repository, and outside of the picked folders, there is nothing to show', async () => {
  const { home, project, folders } = newProject()
  const { gitStatus, gitDiff } = newGit(folders)
  expect(await gitStatus(project)).toEqual({ ok: false, semRepo: true })
  expect(await gitStatus(home)).toEqual({ ok: false })
  expect(await gitDiff('a.txt', home)).toEqual({ ok: false })
})
