import { spawn } from 'node:child_process'

/** Programs that show a file themselves do not end; one that runs this long has taken it. */
const launchTimeout = 2000

/** Starts a program with a list of arguments, without a shell; answers whether it did its work. */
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
