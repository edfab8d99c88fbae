import { expect, test } from 'vitest'
import { newAccount } from '../account'
import { newProject } from '../fixture'
import { newCommands } from './commands'

const { home, project, folders } = newProject({ 'ação.txt': 'olá' })

const newTerminal = () => {
  const { account, set } = newAccount()
  const commands = newCommands(folders, account)
  const output: Record<string, string> = { saida: '', erro: '' }
  commands.onTermData(({ canal, texto }) => {
    output[canal] += texto
  })
  let ended = (_: number) => {}
  let leftProcesses: boolean | undefined
  commands.onTermEnd(({ codigo, hadLeft }) => {
    leftProcesses = hadLeft
    ended(codigo)
  })
  const run = async (command: string) => {
    const end = new Promise<number>(done => {
      ended = done
    })
    await commands.termRun(command, project)
    return end
  }
  return { ...commands, output, run, hadLeft: () => leftProcesses, leave: () => set('bruno') }
}

test('a command runs in its project, and reports its output, its errors and its exit code', async () => {
  const { run, output, termRun } = newTerminal()
  expect(await run('ls; read x; echo falhou >&2; exit 3')).toBe(3)
  expect(output).toEqual({ saida: 'ação.txt\n', erro: 'falhou\n' })
  expect(await run('velmora-nowhere')).toBe(127)
  await expect(termRun('  ', project)).rejects.toThrow('Comando vazio.')
  await expect(termRun('ls', home)).rejects.toThrow('Abra uma pasta de projeto antes.')
})

test('one command runs at a time, until it is stopped or its account signs out', async () => {
  const { run, termRun, termStop, leave } = newTerminal()
  expect(await termStop()).toEqual({ parado: false })
  const first = run('sleep 60')
  await expect(termRun('ls', project)).rejects.toThrow('Já existe um comando rodando. Pare ele antes.')
  expect(await termStop()).toEqual({ parado: true })
  expect(await first).toBe(-2)
  const second = run('sleep 60')
  leave()
  expect(await second).toBe(-2)
})

test.skipIf(process.platform === 'win32')(
  'the next account sees no output of a command, not even what it prints while it ends',
  async () => {
    const { run, output, leave, termSaid } = newTerminal()
    const end = run("trap 'echo senha; exit' TERM; echo começou; while :; do sleep 0.1; done")
    await expect.poll(() => output.saida).toBe('começou\n')
    expect(await termSaid()).toHaveLength(2)
    leave()
    await end
    expect(output.saida).toBe('começou\n')
    expect(await termSaid()).toEqual([])
  },
)

test.skipIf(process.platform === 'win32')('a command reports that its background processes were ended', async () => {
  const { run, hadLeft } = newTerminal()
  expect(await run('sleep 60 & echo no ar')).toBe(0)
  expect(hadLeft()).toBe(true)
  expect(await run('sleep 0.01; echo fim')).toBe(0)
  expect(hadLeft()).toBeFalsy()
})

test('of too much output, only the latest part arrives', async () => {
  const { run, output } = newTerminal()
  expect(await run('yes | head -c 50000000; echo fim')).toBe(0)
  expect(output.saida.length).toBeLessThan(20_000_000)
  expect(output.saida).toMatch(/\nfim\n$/)
})
