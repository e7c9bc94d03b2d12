import { createHash } from 'node:crypto'
import { mkdir, rm, rmdir, stat } from 'node:fs/promises'
import { connect, createServer, type Server } from 'node:net'
import { userInfo } from 'node:os'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'

/** A start that died on the way holds the others up for so long. */
const lockTime = 5000

/**
 * Keeps the program to one running instance for each user. When another one runs, it hears this
 * start's arguments and the answer is nothing; else later starts are told to `onLaterStart` until the
 * server is closed.
 */
export async function becomeOnlyInstance(
  dataFolder: string,
  args: string[],
  onLaterStart: (args: string[]) => void,
): Promise<Server | undefined> {
  const address = socketAddress(dataFolder)
  const unlock = await lock(join(dataFolder, 'starting'))
  try {
    if (await tellRunningInstance(dataFolder, args)) return undefined
    await rm(address, { force: true })
    return await listen(address, onLaterStart)
  } finally {
    await unlock()
  }
}

/** Others can neither reach a socket in the user's own folder nor make one there. */
function socketAddress(dataFolder: string): string {
  if (process.platform !== 'win32') return join(dataFolder, 'socket')
  const name = createHash('sha256').update(`${userInfo().username}/${dataFolder}`).digest('hex')
  return `\\\\.\\pipe\\${name}`
}

/** Lets one start at a time look for a running instance and take its place. */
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
    if (Date.now() - since > lockTime) await rmdir(folder).catch(() => {})
    else await wait(20)
  }
}

/** Hands arguments to the running instance, without becoming it; answers whether there is one. */
export function tellRunningInstance(dataFolder: string, args: string[]): Promise<boolean> {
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
    socket.on('error', () => {})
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

/** A start that was ended before it had said everything counts as one without arguments. */
function readArguments(text: string): string[] {
  try {
    return JSON.parse(text)
  } catch {
    return []
  }
}
