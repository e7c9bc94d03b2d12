import { vi } from 'vitest'

/** Milliseconds. Vitest's default of one second is too short on a loaded machine. */
const timeout = 10_000

const { waitFor } = vi
vi.waitFor = (callback, options = timeout) => waitFor(callback, options)
