import { expect, test, vi } from 'vitest'
import type { DesktopMcp } from '../../../common/mcp/desktop'
import { callService } from '../../account/call-service'
import { state } from '../../kernel/state'
import { newDesktopMcp } from './desktop'

vi.mock('../../account/call-service')
vi.mock('./store', () => ({ storeOf: () => ({ withData: async () => null }) }))

test('a response that arrives after the sign-out doesn’t reach the next account', async () => {
  let answer = (_: { servers: [] }) => {}
  vi.mocked(callService).mockReturnValue(new Promise(done => (answer = done as never)))
  const shell = { list: async () => [], syncOrg: vi.fn(), onEvent() {} }
  const mcp = newDesktopMcp('ana', shell as unknown as DesktopMcp)
  const listing = mcp.list(true)
  await vi.waitFor(() => expect(callService).toHaveBeenCalled())
  mcp.end()
  state.mcpIsListed = true
  answer({ servers: [] })
  await listing
  expect(shell.syncOrg).not.toHaveBeenCalled()
  expect(state.mcpIsListed).toBe(true)
})
