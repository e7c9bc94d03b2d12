import { expect, test, vi } from 'vitest'
import { blankPageUrl } from '@/core/ui/frames/navigate'
import { makeMachine, startOn } from '@/testing/machine'
import { enforcePagePolicy } from '@/testing/page-policy'
import type { HostWindowEvent } from '../../../../../desktop/host-api'
import { DesktopWindow } from './desktop-window'
import { EmulatorInAppBrowser } from './in-app-browser'

const launchPage = 'https://school.org/local/mobile/launch.php?service=app&passport=12.5'

function begin({ isLinux = true, runScript = async (): Promise<unknown> => '' } = {}) {
  const machine = { ...makeMachine(), isDesktop: true }
  const opened: { id: string; url: string; userAgent?: string }[] = []
  let tellPage = (_event: HostWindowEvent) => {}
  const run = vi.fn(runScript)
  const call = async (operation: string, input: never) => {
    if (operation === 'openWindow') opened.push(input)
    return operation === 'runScript' ? run() : undefined
  }
  const on = (_channel: string, listener: typeof tellPage) => {
    tellPage = listener
    return () => {}
  }
  const qx = startOn(machine, {
    $qxHost: { call, on },
    $qxEmulatorHelper: { isLinux: () => isLinux },
  })
  const tell = (name: HostWindowEvent['name'], url: string, id = opened[0].id) => {
    tellPage({ id, name, url })
  }
  return { qx, opened, run, tell, clock: machine.clock }
}

test('on Linux the launch page of a browser login is searched for the way back', async () => {
  const { qx, opened, run, tell, clock } = begin({ runScript: async () => 'app://token=a' })
  const window = new DesktopWindow(qx, launchPage)
  const started = vi.fn()
  window.addEventListener('loadstart', started)
  expect(opened[0].userAgent).toContain('iPad')
  tell('loadstop', 'https://school.org/login/index.php')
  await clock.advance(0)
  expect(run).not.toHaveBeenCalled()
  tell('loadstop', `${launchPage}&again=1`)
  await clock.advance(300)
  expect(started).toHaveBeenCalledExactlyOnceWith({ url: 'app://token=a' })
  expect(run).toHaveBeenCalledOnce()
})

test('a launch page that does not answer is asked seven times', async () => {
  const { qx, run, tell, clock } = begin({ runScript: () => new Promise(() => {}) })
  new DesktopWindow(qx, launchPage)
  tell('loadstop', launchPage)
  await clock.advance(60000)
  expect(run).toHaveBeenCalledTimes(7)
})

test('other pages and other systems keep the browser as it is', () => {
  const linux = begin()
  new DesktopWindow(linux.qx, 'https://school.org')
  const mac = begin({ isLinux: false })
  new DesktopWindow(mac.qx, launchPage)
  expect([linux.opened[0].userAgent, mac.opened[0].userAgent]).toEqual([undefined, undefined])
})

test('a window tells every listener only of itself, and scripts need a source', async () => {
  const { qx, tell } = begin()
  const window = new DesktopWindow(qx, 'https://school.org')
  const heard: string[] = []
  const note = ({ url }: { url: string }) => void heard.push(url)
  window.addEventListener('exit', () => {
    throw new Error('A faulty listener')
  })
  window.addEventListener('exit', note)
  window.addEventListener('loadstop', note)
  window.removeEventListener('loadstop', note)
  tell('exit', 'other', 'other window')
  tell('loadstop', 'loaded')
  tell('exit', 'own')
  expect(heard).toEqual(['own'])
  await expect(window.executeScript({})).rejects.toBe(
    'executeScript requires exactly one of code or file to be specified',
  )
})

test('a page among the own files opens in a popup without the rights of the application', async () => {
  enforcePagePolicy()
  const machine = makeMachine()
  const page = `<script>
    let reached = 'nothing'
    try { reached = top.opener ? 'opener' : top.document.title } catch {}
    top.location = '${blankPageUrl}#' + reached
  </script>`
  const qx = startOn(machine, { $qxFS: { readFile: async () => page } })
  const openPopup = vi.spyOn(window, 'open')
  const opened = new EmulatorInAppBrowser(qx).open('filesystem:https://app/launcher.html')
  const popup = openPopup.mock.results[0].value as Window
  await vi.waitFor(() => expect(popup.location.hash).toBe('#nothing'))

  const ended = vi.fn()
  opened.addEventListener('exit', ended)
  await machine.clock.advance(2000)
  expect(ended).not.toHaveBeenCalled()
  opened.close()
  await vi.waitFor(() => expect(popup.closed).toBe(true))
  await machine.clock.advance(500)
  expect(ended).toHaveBeenCalledOnce()
})

test('a popup opens no javascript: address, which would run on the application’s origin', async () => {
  const openPopup = vi.spyOn(window, 'open').mockClear()
  new EmulatorInAppBrowser(startOn(makeMachine())).open('javascript:void 0')
  const popup = openPopup.mock.results[0].value as Window
  await vi.waitFor(() => expect(popup.closed).toBe(true))
})
