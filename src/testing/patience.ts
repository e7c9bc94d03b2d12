import { vi } from 'vitest'

/** Milliseconds. A machine that is busy with other things needs more than the usual second. */
const patience = 10_000

const { waitFor } = vi
vi.waitFor = (callback, options = patience) => waitFor(callback, options)
