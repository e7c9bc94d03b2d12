import { createHash } from 'node:crypto'
import { mkdir, rm, rmdir, stat } from 'node:fs/promises'
import { connect, createServer } from 'node:net'
import { userInfo } from 'node:os'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { ignore } from '../log.ts'

/** Milliseconds after which the lock of a crashed start counts as stale. */
const lockTime = 5000

/** The answer to a later start whose arguments were not taken. It is sent when the instance has ended. */
const farewell = 'ended'

/** Takes a later start's arguments. Resolves to whether it could: it cannot when about to end. */
type LaterStart = (args: string[]) => Promise<boolean>

interface Instance {
  close(): void
}

/**
 * The single-instance lock. If an instance is running, passes it `args` and returns nothing.
 * Otherwise returns an instance that reports later starts to `onLaterStart` until it is closed.
 */
export async function becomeOnlyInstance(
  dataFolder: string,
  args: string[],
  onLaterStart: LaterStart,
): Promise<Instance | undefined> {
  // This may wait until a running instance has ended, so it must not hold the lock.
  if (await notifyRunningInstance(dataFolder, args)) return undefined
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
      () => Date.now(),
    )
    // A lock from the future is stale, too: the clock has been put back.
    if (Math.abs(Date.now() - since) > lockTime)
      await rmdir(folder).catch(ignore('remove a stale lock'))
    else await wait(20)
  }
}

/**
 * Passes arguments to the running instance; returns whether there is one. If it is about to end, waits for
 * that, because it still uses the browser profile.
 */
export function notifyRunningInstance(dataFolder: string, args: string[]): Promise<boolean> {
  return new Promise((resolve) => {
    const socket = connect(socketAddress(dataFolder), () => socket.end(JSON.stringify(args)))
    let answer = ''
    socket.on('data', (part) => (answer += part))
    socket.on('error', () => resolve(false))
    socket.on('close', () => resolve(answer !== farewell))
  })
}

function listen(address: string, onLaterStart: LaterStart): Promise<Instance> {
  let end: () => void
  const ended = new Promise<void>((resolve) => (end = resolve))
  const server = createServer({ allowHalfOpen: true }, (socket) => {
    let text = ''
    socket.setEncoding('utf8')
    socket.on('error', ignore('read from a second instance'))
    socket.on('data', (part) => (text += part))
    socket.on('end', async () => {
      if (await onLaterStart(readArguments(text))) return socket.end()
      await ended
      socket.end(farewell)
    })
  })
  const close = () => {
    server.close()
    end()
  }
  return new Promise((resolve, reject) => {
    server.once('error', reject).listen(address, () => resolve({ close }))
  })
}

/** The arguments in the message of a later start; none if it was cut off. */
function readArguments(text: string): string[] {
  try {
    return JSON.parse(text)
  } catch (error) {
    ignore('read the arguments of a second instance')(error)
    return []
  }
}
