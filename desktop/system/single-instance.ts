import { createHash } from 'node:crypto'
import { mkdir, rm, rmdir, stat } from 'node:fs/promises'
import { connect, createServer, type Server } from 'node:net'
import { userInfo } from 'node:os'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { ignore } from '../log.ts'

/** Milliseconds after which the lock of a crashed start counts as stale. */
const lockTime = 5000

/**
 * The single-instance lock. If an instance is running, passes it `args` and returns nothing.
 * Otherwise returns a server that reports later starts to `onLaterStart` until it is closed.
 */
export async function becomeOnlyInstance(
  dataFolder: string,
  args: string[],
  onLaterStart: (args: string[]) => void,
): Promise<Server | undefined> {
  const address = socketAddress(dataFolder)
  const unlock = await lock(join(dataFolder, 'starting'))
  try {
    if (await notifyRunningInstance(dataFolder, args)) return undefined
    await rm(address, { force: true })
    return await listen(address, onLaterStart)
  } finally {
    await unlock()
  }
}

/** A Unix socket in the owner-only data folder, or a per-user named pipe on Windows. */
function socketAddress(dataFolder: string): string {
  if (process.platform !== 'win32') return join(dataFolder, 'socket')
  const name = createHash('sha256').update(`${userInfo().username}/${dataFolder}`).digest('hex')
  return `\\\\.\\pipe\\${name}`
}

/** A mkdir mutex, so that two simultaneous starts cannot both become the instance. */
async function lock(folder: string): Promise<() => Promise<void>> {
  for (;;) {
    try {
      await mkdir(folder)
      return () => rmdir(folder)
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error
    }
    const since = await stat(folder).then(
      ({ mtimeMs }) => mtimeMs,
      () => Infinity,
    )
    if (Date.now() - since > lockTime) await rmdir(folder).catch(ignore('remove a stale lock'))
    else await wait(20)
  }
}

/** Passes arguments to the running instance; returns whether there is one. */
export function notifyRunningInstance(dataFolder: string, args: string[]): Promise<boolean> {
  return new Promise((resolve) => {
    const socket = connect(socketAddress(dataFolder), () => socket.end(JSON.stringify(args)))
    socket.resume()
    socket.on('error', () => resolve(false))
    socket.on('close', () => resolve(true))
  })
}

function listen(address: string, onLaterStart: (args: string[]) => void): Promise<Server> {
  const server = createServer({ allowHalfOpen: true }, (socket) => {
    let text = ''
    socket.setEncoding('utf8')
    socket.on('error', ignore('read from a second instance'))
    socket.on('data', (part) => (text += part))
    socket.on('end', () => {
      socket.end()
      onLaterStart(readArguments(text))
    })
  })
  return new Promise((resolve, reject) => {
    server.once('error', reject).listen(address, () => resolve(server))
  })
}

/** A message that was cut off counts as no arguments. */
function readArguments(text: string): string[] {
  try {
    return JSON.parse(text)
  } catch (error) {
    ignore('read the arguments of a second instance')(error)
    return []
  }
}
