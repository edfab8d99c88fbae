import { expect, test, vi } from 'vitest'
import type { ShellMcp } from '../../../common/mcp/shell'
import { ask } from '../../account/ask'
import { state } from '../../kernel/state'
import { newDesktopMcp } from './desktop'

vi.mock('../../account/ask')
vi.mock('./kept', () => ({ keeperOf: () => ({ keep: async () => null }) }))

test('a response that arrives after the sign-out doesn’t reach the next account', async () => {
  let answer = (_: { servers: [] }) => {}
  vi.mocked(ask).mockReturnValue(new Promise(done => (answer = done as never)))
  const shell = { list: async () => [], syncOrg: vi.fn(), onEvent() {} }
  const mcp = newDesktopMcp('ana', shell as unknown as ShellMcp)
  const listing = mcp.list(true)
  await vi.waitFor(() => expect(ask).toHaveBeenCalled())
  mcp.end()
  state.mcpIsListed = true
  answer({ servers: [] })
  await listing
  expect(shell.syncOrg).not.toHaveBeenCalled()
  expect(state.mcpIsListed).toBe(true)
})
