import { BrowserFiles } from '@/core/components/emulator/browser-files'
import { openSandbox } from '@/core/components/emulator/sandbox'

/*
 * Test files that run one after the other share a browser's storage. Each begins with an empty one,
 * as on a new machine.
 */

localStorage.clear()
sessionStorage.clear()

for (const { name } of await indexedDB.databases()) {
  await new Promise((resolve) => {
    const deletion = indexedDB.deleteDatabase(name!)
    deletion.onsuccess = deletion.onerror = resolve
  })
}

const files = new BrowserFiles(await openSandbox(1024 * 1024))
for (const { path, isDirectory } of await files.list('')) {
  await (isDirectory ? files.removeTree(path) : files.remove(path))
}
