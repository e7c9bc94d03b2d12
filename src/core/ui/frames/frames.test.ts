import { h, ref } from 'vue'
import { beforeEach, expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import type { Services } from '@/kernel/services'
import { bootForTest } from '@/testing/boot'
import { mountForTest } from '@/testing/mount'
import { practiceSite } from '@/testing/practice-site'
import QxFrame from './QxFrame.vue'

let qx: Services
let folder: string

/** What the page can do, written down where people can read it. */
const report = `addEventListener('load', () => {
  const attempt = (name, action) => {
    try { action(); return name } catch { return 'no ' + name }
  }
  const lines = [
    getComputedStyle(document.body).backgroundColor,
    document.images[0].naturalWidth + ' pixels',
    attempt('parent', () => parent.document.body),
    attempt('storage', () => localStorage.length),
  ]
  document.querySelector('output').textContent = lines.join(', ')
})`

const files = {
  'index.html': `<!doctype html><link rel="stylesheet" href="css/page.css"><script src="run.js"></script>
    <output></output><div class="picture"></div><img src="img/a%20dot.svg" srcset="img/none.png 2x">
    <iframe src="inner.html"></iframe>
    <a href="more/next.html#end">Next</a> <a href="#end">End</a> <a href="https://a.org/b">Web</a>
    <a href="notes.txt" target="_blank">Notes</a> <button onclick="open('notes.txt')">Open</button>`,
  'inner.html': '<!doctype html><a href="https://inner.org/">Inner</a><iframe src="index.html"></iframe>',
  'more/next.html': '<!doctype html><p>Second page</p><a href="../index.html">Back</a>',
  'css/page.css': '@import url(base.css); .picture { background: url("../img/a dot.svg") }',
  'css/base.css': 'body { background: rgb(1, 2, 3) }',
  'img/a dot.svg': '<svg xmlns="http://www.w3.org/2000/svg" width="7" height="7"/>',
  'run.js': report,
  'notes.txt': 'Notes',
}

beforeEach(async () => {
  qx = bootForTest()
  await qx.$qxLang.start()
  await qx.$qxEmulatorFile.load()
  folder = `${qx.$qxFilepool.getFilepoolFolderPath('frames')}/package`
  await Promise.all(
    Object.entries(files).map(([name, text]) => qx.$qxFS.writeFile(`${folder}/${name}`, text)),
  )
})

async function show(path: string) {
  const src = ref((await qx.$qxFS.getFile(path)).toURL())
  mountForTest(qx, () => h(QxFrame, { src: src.value }))
  return { src, frame: page.frameLocator(page.elementLocator(await findFrame())) }
}

async function findFrame(): Promise<HTMLIFrameElement> {
  return vi.waitFor(() => {
    const frame = document.querySelector('iframe')
    expect(frame).not.toBeNull()
    return frame!
  })
}

test('a downloaded package is shown whole and reaches nothing of the application', async () => {
  const { frame } = await show(`${folder}/index.html`)
  const lines = 'rgb(1, 2, 3), 7 pixels, no parent, no storage'
  await expect.element(frame.getByText('pixels')).toHaveTextContent(lines)
})

test('links stay in the package, or open as links of the application do', async () => {
  const handleLink = vi.spyOn(qx.$qxContentLinksHelper, 'handleLink').mockResolvedValue(true)
  const openFile = vi.spyOn(qx.$qxUtil, 'openFile').mockResolvedValue()
  const { frame } = await show(`${folder}/index.html`)
  await frame.getByText('Web').click()
  await vi.waitFor(() => expect(handleLink).toHaveBeenLastCalledWith('https://a.org/b'))
  await frame.getByText('Notes').click()
  await vi.waitFor(() => expect(openFile).toHaveBeenLastCalledWith(`${folder}/notes.txt`))
  await frame.getByText('Open').click()
  await vi.waitFor(() => expect(openFile).toHaveBeenCalledTimes(2))
  await frame.getByText('End').click()
  await frame.getByText('Next').click()
  const next = page.frameLocator(page.elementLocator(await findFrame()))
  await expect.element(next.getByText('Second page')).toBeVisible()
  expect(handleLink).toHaveBeenCalledTimes(1)
})
