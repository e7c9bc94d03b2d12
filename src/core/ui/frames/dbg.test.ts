/*
 * Shows a page of a small package in a `QxFrame` and prints the messages that reach the
 * application's window, in the order of their arrival. Before the test, newly booted services get
 * the package's files; `show` then mounts the frame and waits until its iframe exists.
 */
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
const report = `parent.postMessage(''+window.open, '*');addEventListener('click', (e) => parent.postMessage('click '+e.defaultPrevented+e.target.localName, '*'));addEventListener('load', () => {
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

// The order matters: the file system has to be loaded through the booted services before the files
// are written to it.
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
  // The render function reads the ref, so a new value also reaches a frame that is already
  // mounted.
  const src = ref((await qx.$qxFS.getFile(path)).toURL())
  mountForTest(qx, () => h(QxFrame, { src: src.value, height: 600 }))
  return { src, frame: page.frameLocator(page.elementLocator(await findFrame())) }
}

/**
 * The frame finds its source asynchronously, so the iframe can be absent right after mounting.
 * Polls until there is one, and fails if none comes in time.
 */
async function findFrame(): Promise<HTMLIFrameElement> {
  return vi.waitFor(() => {
    const frame = document.querySelector('iframe')
    expect(frame).not.toBeNull()
    return frame!
  })
}


test('x', async () => {
  // Listens before the frame is mounted, because `run.js` posts its first message while the page
  // is still being parsed. The two flags tell whether a user's click still counts at that moment,
  // and whether the sender is the outer frame rather than one inside it.
  addEventListener('message', (e) => console.warn('MSG', JSON.stringify(e.data), navigator.userActivation.isActive, e.source === document.querySelector('iframe')!.contentWindow))
  const { frame } = await show(`${folder}/index.html`)
  await new Promise((r) => setTimeout(r, 1000))
  await frame.getByText('Web').click()
  await new Promise((r) => setTimeout(r, 2000))
})
