import { vi } from 'vitest'

/** Milliseconds. A machine that is busy with other things needs more than the usual second. */
const timeout = 10_000

const { waitFor } = vi
vi.waitFor = (callback, options = timeout) => waitFor(callback, options)
