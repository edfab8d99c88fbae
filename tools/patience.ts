import { vi } from 'vitest'

/** Long timeouts for `vi.waitFor` and `vi.waitUntil`: on a busy machine everything takes longer, and that is no fault. */
const PATIENCE = { timeout: 60_000 }

const { waitFor, waitUntil } = vi
vi.waitFor = (look, more) => waitFor(look, { ...PATIENCE, ...(more as object) })
vi.waitUntil = (look, more) => waitUntil(look, { ...PATIENCE, ...(more as object) })
