import { spawn } from 'node:child_process'

/**
 * Milliseconds to wait for an opener to end. It may block while the viewer is open, so one that still runs by
 * then counts as success.
 */
const launchTimeout = 2000

/** Spawns a detached program without a shell; resolves to whether it succeeded. */
export type Launch = (command: string, ...args: string[]) => Promise<boolean>

export const launch: Launch = (command, ...args) =>
  new Promise((resolve) => {
    const child = spawn(command, args, { detached: true, stdio: 'ignore', windowsHide: true })
    const timer = setTimeout(() => resolve(true), launchTimeout)
    const finish = (worked: boolean) => {
      clearTimeout(timer)
      resolve(worked)
    }
    child.on('error', () => finish(false))
    child.on('exit', (code) => finish(code === 0))
    child.unref()
  })
