import { existsSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { serviceDataFolder, splitSharedData } from './service-data'
import { DOUBTFUL_SIGN_IN } from './window/doubtful-sign-in'

const address = 'https://velmora.exemplo.com'

test.each([
  ['whoever only knew one service stays signed in there', { address }, false, false],
  ['a sign-in that may be for this machine’s service goes to no other', { address }, true, true],
  ['a sign-in for an unknown service goes to none', '{"addr', false, true],
])('when the data of several services is separated, %s', async (_, kept, hasOwn, isDoubtful) => {
  const data = mkdtempSync(join(tmpdir(), 'velmora-'))
  onTestFinished(() => rmSync(data, { recursive: true }))
  const own = join(data, 'own')
  mkdirSync(join(data, 'browser'))
  if (hasOwn) mkdirSync(own)
  writeFileSync(join(data, 'service.json'), typeof kept === 'string' ? kept : JSON.stringify(kept))
  await splitSharedData(data, address, own)
  expect(existsSync(join(serviceDataFolder(data, address), 'browser', DOUBTFUL_SIGN_IN))).toBe(isDoubtful)
  // The old profile stays with this machine's own service, which may not use its sign-in either.
  expect(existsSync(join(data, 'browser', DOUBTFUL_SIGN_IN))).toBe(true)
})
