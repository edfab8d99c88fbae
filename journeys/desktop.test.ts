import { spawnSync } from 'node:child_process'
import { expect, test } from 'vitest'
import { newComputer } from './window'

/** What runs with this folder among its words. */
const runningWith = (folder: string) => `${spawnSync('pgrep', ['-af', folder]).stdout}`

test('one program starts with its own service, comes forward when started again, and leaves nothing running', async () => {
  const computer = await newComputer({ PORT: '0' })
  const { page, data, ended, quit } = await computer.start()
  await page.getByRole('button', { name: 'Entrar', exact: true }).waitFor()
  const second = computer.run()
  expect(await second.ended).toBe(0)
  expect(second.output()).toContain('Velmora runs already')
  await quit()
  expect(await ended).toBe(0)
  expect(runningWith(data)).toBe('')
})
