/*
 * Plays several starts in one process that share a temporary data folder. The start that may go on
 * gets an instance; the others get undefined, and their arguments reach the callback of the first.
 * Instances are closed at the end, since an open one would keep listening.
 */
import { spawnSync } from 'node:child_process'
import { existsSync, mkdirSync, utimesSync } from 'node:fs'
import { connect } from 'node:net'
import { setTimeout } from 'node:timers/promises'
import { expect, onTestFinished, test, vi } from 'vitest'
import { becomeOnlyInstance } from './single-instance.ts'
import { temporaryFolder } from '../testing/temporary-folder.ts'

test('the first start goes on and hears the arguments of later ones', async () => {
  const folder = await temporaryFolder()
  const onLaterStart = vi.fn(async () => true)
  const starts = await Promise.all(
    ['a', 'b', 'c'].map((name) => becomeOnlyInstance(folder, [name], onLaterStart)),
  )
  const running = starts.filter((server) => server !== undefined)
  onTestFinished(() => void running.forEach((server) => server.close()))
  expect(running).toHaveLength(1)

  const url = 'variruzududa://token=ž'
  expect(await becomeOnlyInstance(folder, [url], onLaterStart)).toBeUndefined()
  // Two of the three simultaneous starts reported themselves, and this one makes three.
  await vi.waitFor(() => expect(onLaterStart).toHaveBeenCalledTimes(3))
  expect(onLaterStart).toHaveBeenLastCalledWith([url])
})

test('a start during the end of an instance waits, and takes its place', async () => {
  const folder = await temporaryFolder()
  // Resolving to false says that the instance is about to end, so a later start gets its answer
  // only after `close`.
  const ending = await becomeOnlyInstance(folder, [], async () => false)
  const next = becomeOnlyInstance(folder, [], async () => true)
  expect(await Promise.race([next, setTimeout(100, 'waits')])).toBe('waits')
  ending?.close()
  expect(await next).toBeDefined()
  ;(await next)?.close()
})

test.each([-3600, 3600])(
  'a start that was killed %i s from now blocks no other',
  async (seconds) => {
    const folder = await temporaryFolder()
    // Both times are an hour off, far beyond the 5 seconds that a lock may last. The future one is
    // stale only because the distance is taken without its sign.
    const then = Date.now() / 1000 + seconds
    mkdirSync(`${folder}starting`)
    utimesSync(`${folder}starting`, then, then)
    const instance = await becomeOnlyInstance(folder, [], async () => true)
    expect(instance).toBeDefined()
    instance?.close()
  },
)

test.skipIf(process.platform === 'win32')('outlives a later start that broke off', async () => {
  const folder = await temporaryFolder()
  const onLaterStart = vi.fn(async () => true)
  const server = await becomeOnlyInstance(folder, [], onLaterStart)
  onTestFinished(() => void server?.close())
  // The message ends in the middle of its JSON, so it counts as a start without arguments.
  connect(`${folder}socket`).end('["variru').resume()
  await vi.waitFor(() => expect(onLaterStart).toHaveBeenCalledWith([]))
})

test.skipIf(process.platform === 'win32')(
  'takes the place of an instance that crashed',
  async () => {
    const folder = await temporaryFolder()
    // Signal 9 leaves no time to clean up, so the socket file stays behind with nobody listening.
    // The relative name puts it into the working folder, which is the data folder.
    const crash = `require('net').createServer().listen('socket', () => process.kill(process.pid, 9))`
    spawnSync(process.execPath, ['-e', crash], { cwd: folder })
    expect(existsSync(`${folder}socket`)).toBe(true)
    const server = await becomeOnlyInstance(folder, [], async () => true)
    expect(server).toBeDefined()
    server?.close()
  },
)
