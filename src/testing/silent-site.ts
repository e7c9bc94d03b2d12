import { vi } from 'vitest'
import type { Services } from '@/kernel/services'

/** Makes a call time out at once. Its site, which must hold the call, counts as silent from then on. */
export async function timeOut<T>(qx: Services, call: () => Promise<T>): Promise<T> {
  const { transport } = qx.$qxHttp
  const clock = performance.now.bind(performance)
  const fastClock = vi.spyOn(performance, 'now').mockImplementation(() => clock() * 100)
  const send: typeof transport.send = (request) => transport.send({ ...request, timeout: 300 })
  qx.$qxHttp.transport = { ...transport, send }
  try {
    return await call()
  } finally {
    qx.$qxHttp.transport = transport
    fastClock.mockRestore()
  }
}
