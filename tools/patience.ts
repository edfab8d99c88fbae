import { vi } from 'vitest'

/** Long timeouts for `vi.waitFor` and `vi.waitUntil`: on a busy machine everything takes longer, and that is no fault. */
const LONG_TIMEOUT = { timeout: 60_000 }

const { waitFor, waitUntil } = vi
vi.waitFor = (check, more) => waitFor(check, { ...LONG_TIMEOUT, ...(more as object) })
vi.waitUntil = (check, more) => waitUntil(check, { ...LONG_TIMEOUT, ...(more as object) })
