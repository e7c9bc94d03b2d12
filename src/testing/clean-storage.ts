/*
 * Empties both web storages, deletes the IndexedDB databases one by one, and then removes what the
 * file sandbox holds at its top level, folders with their contents.
 */
import { BrowserFiles } from '@/core/components/emulator/files/browser-files'
import { openSandbox } from '@/core/components/emulator/files/sandbox'

/* Test files share the browser's storage, so each starts by clearing it. */

localStorage.clear()
sessionStorage.clear()

for (const { name } of await indexedDB.databases()) {
  await new Promise((resolve) => {
    const deletion = indexedDB.deleteDatabase(name!)
    // A failed deletion resolves too, so the remaining databases still get their turn.
    deletion.onsuccess = deletion.onerror = resolve
  })
}

const files = new BrowserFiles(await openSandbox(1024 * 1024))
for (const { path, isDirectory } of await files.list('')) {
  await (isDirectory ? files.removeTree(path) : files.remove(path))
}
