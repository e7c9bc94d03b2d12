/*
 * Builds the table through which a call of the page reaches the part of the program that does the
 * work. Most entries just forward their input; those that move file contents or report progress
 * also pass on the `Call` with its body, signal and `report`. Entries for windows first wait for
 * the shell. The table keeps no state of its own, apart from the one `Transfers` that the three
 * network entries share.
 */
import { uptime } from 'node:os'
import { extract } from './files/archive.ts'
import { setBadge } from './system/badge.ts'
import type { Operations } from './server/calls.ts'
import type { ContentSites } from './server/content-sites.ts'
import type { Files } from './files/files.ts'
import type { Folder } from './files/folder.ts'
import type { Launch } from './system/programs.ts'
import type { Shell } from './window/shell.ts'
import type { System } from './system/system.ts'
import { Transfers } from './network/transfers.ts'

/**
 * `shell` is a function with a promise, unlike the other parts, so the table can be built without
 * waiting for a window. If the promise rejects, only the operation that asked for it fails.
 */
interface Parts {
  appId: string
  folder: Folder
  files: Files
  content: ContentSites
  secretKey: string
  system: System
  launch: Launch
  shell(): Promise<Shell>
}

/** Maps each operation of the host API to its implementation. */
export function makeOperations(parts: Parts): Operations {
  const { appId, folder, files, content, secretKey, system, launch, shell } = parts
  const transfers = new Transfers(folder, files)
  // The `Operations` type demands an entry for each operation of the host API, so a new one there
  // does not compile until it is added here.
  return {
    openItem: (path) => system.openItem(path),
    // This `folder` is the caller's input and hides the `Folder` of the same name from `parts`.
    discardCopies: (folder) => system.discardCopies(folder),
    showInFolder: (path) => system.showInFolder(path),
    openExternal: (url) => system.openExternal(url),
    closeSecondaryWindows: async () => (await shell()).closeSecondaryWindows(),
    endSessions: async () => (await shell()).endSessions(),
    focusApp: async () => (await shell()).showMainWindow(),
    // The inner `setBadge` is the imported function, since a property name creates no variable.
    setBadge: (count) => setBadge(launch, appId, count),
    secretKey: () => secretKey,
    // Seconds since the machine started, not the program.
    uptime: () => uptime(),

    stat: (path) => files.stat(path),
    list: (path) => files.list(path),
    createFolder: (item) => files.createFolder(item),
    createFile: (item) => files.createFile(item),
    // The item names the target, while the bytes come from the request body.
    writeFile: (item, call) => files.writeFile(item, call.content),
    readFile: (input) => files.readFile(input),
    remove: (path) => files.remove(path),
    removeTree: (path) => files.removeTree(path),
    copy: (input) => files.copy(input),
    move: (input) => files.move(input),
    freeSpace: () => files.freeSpace(),
    unzip: (input, call) => extract(input, folder, call),

    http: (request, call) => transfers.http(request, call),
    download: (input, call) => transfers.download(input, call),
    upload: (input, call) => transfers.upload(input, call),

    // Opening also registers the folder under its label, so a content address can be found only
    // after this call.
    contentAddress: (path) => content.open(path),

    openWindow: async (input) => (await shell()).openWindow(input),
    runScript: async (input) => (await shell()).runScript(input),
    insertStyle: async (input) => (await shell()).insertStyle(input),
    showWindow: async (id) => (await shell()).showWindow(id),
    hideWindow: async (id) => (await shell()).hideWindow(id),
    closeWindow: async (id) => (await shell()).closeWindow(id),
  }
}
