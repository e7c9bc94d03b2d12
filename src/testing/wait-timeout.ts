import { vi } from 'vitest'
import { waitLimit } from './limits'

// Vitest's default of one second is too short on a busy machine.
const { waitFor } = vi
vi.waitFor = (callback, options = waitLimit) => waitFor(callback, options)
