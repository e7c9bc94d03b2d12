import type { ServerResponse } from 'node:http'
import type { HostChannels } from '../host-api.ts'

/** Pushes messages to the page. They are not buffered while it is disconnected. */
export class Channels {
  readonly #listeners = new Set<ServerResponse>()

  /** Keeps the response open and writes a JSON line per message. */
  connect(response: ServerResponse) {
    this.#listeners.add(response)
    response.on('close', () => this.#listeners.delete(response))
    response.flushHeaders()
  }

  send<K extends keyof HostChannels>(channel: K, message: HostChannels[K]) {
    const line = `${JSON.stringify({ progress: { channel, message } })}\n`
    for (const response of this.#listeners) response.write(line)
  }
}
