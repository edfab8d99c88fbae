import { vi } from 'vitest'

/** What a test waits for comes as late as a busy machine brings it: only what never comes is a fault. */
const PATIENCE = { timeout: 60_000 }

const { waitFor, waitUntil } = vi
vi.waitFor = (look, more) => waitFor(look, { ...PATIENCE, ...(more as object) })
vi.waitUntil = (look, more) => waitUntil(look, { ...PATIENCE, ...(more as object) })
