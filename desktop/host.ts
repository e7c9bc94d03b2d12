import { mkdir, readFile } from 'node:fs/promises'
import { release } from 'node:os'
import { join } from 'node:path'
import type { Channels } from './server/channels.ts'
import type { Configuration } from './configuration.ts'
import { ContentSites } from './server/content-sites.ts'
import { Files } from './files/files.ts'
import { Folder } from './files/folder.ts'
import type { HostFacts } from './host-api.ts'
import { introduce } from './window/introduction.ts'
import { makeOperations } from './operations.ts'
import { filesFolder } from './system/places.ts'
import { launch } from './system/programs.ts'
import { readSecretKey } from './system/secret-key.ts'
import { HostServer, filesCookie } from './server/server.ts'
import type { Shell } from './window/shell.ts'
import { System } from './system/system.ts'

interface HostOptions {
  configuration: Configuration
  pageFolder: string
  /** The program's own folder. */
  dataFolder: string
  channels: Channels
  /** The windows; there as soon as a page can call. */
  shell(): Promise<Shell>
}

export type Host = Awaited<ReturnType<typeof startHost>>

/** Starts everything that the page asks the main process for. */
export async function startHost(options: HostOptions) {
  const { configuration, pageFolder, dataFolder, channels, shell } = options
  const { appId, scheme } = configuration
  const facts: HostFacts = {
    platform: process.platform,
    release: release(),
    locale: new Intl.DateTimeFormat().resolvedOptions().locale,
    folder: filesFolder(appId),
  }
  // Without a place for files the page reports that it has none, and never asks for one.
  const folder = new Folder(facts.folder || join(dataFolder, 'files/'))
  // Sites give these files to the user alone. Where the folder cannot be made, the page finds out.
  await mkdir(folder.path, { recursive: true, mode: 0o700 }).catch(() => {})
  const files = new Files(folder)
  await files.cleanUp()
  const secretKey = await readSecretKey(dataFolder)
  const content = new ContentSites(folder, secretKey)
  const system = new System(folder, scheme, launch)
  const operations = makeOperations({
    appId,
    folder,
    files,
    content,
    secretKey,
    system,
    launch,
    shell,
  })
  const frameScript = await readFile(join(pageFolder, 'frame-script.js'), 'utf8')
  const server = new HostServer({ pageFolder, files: folder, content, channels, operations })
  return {
    port: await server.listen(),
    cookie: { name: filesCookie, value: server.cookie },
    introduction: introduce({ secret: server.secret, facts }, frameScript),
    system,
    close: () => server.close(),
  }
}
