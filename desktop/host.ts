import { readFile } from 'node:fs/promises'
import { release } from 'node:os'
import { join } from 'node:path'
import type { Channels } from './server/channels.ts'
import type { Configuration } from './configuration.ts'
import { ContentSites } from './server/content-sites.ts'
import { Files } from './files/files.ts'
import { Folder } from './files/folder.ts'
import type { HostFacts } from './host-api.ts'
import { forDownloadedPages, introduce } from './window/introduction.ts'
import { ignore } from './log.ts'
import { warmUp } from './network/exchange.ts'
import { makeOperations } from './operations.ts'
import { openFilesFolder } from './system/places.ts'
import { launch } from './system/programs.ts'
import { readSecretKey } from './system/secret-key.ts'
import { PageFiles, type ConfigOverrides } from './server/page-files.ts'
import { HostServer, filesCookie } from './server/server.ts'
import type { Shell } from './window/shell.ts'
import { System } from './system/system.ts'

interface HostOptions {
  configuration: Configuration
  pageFolder: string
  configOverrides?: ConfigOverrides
  /** Holds the browser profile and the secret key. */
  dataFolder: string
  channels: Channels
  /** Available by the time the page can make a call. */
  shell(): Promise<Shell>
}

export type Host = Awaited<ReturnType<typeof startHost>>

/** Starts the loopback server and the services behind it. */
export async function startHost(options: HostOptions) {
  const { configuration, pageFolder, dataFolder, channels, shell } = options
  const { appId, scheme } = configuration
  const facts: HostFacts = {
    platform: process.platform,
    release: release(),
    locale: new Intl.DateTimeFormat().resolvedOptions().locale,
    folder: await openFilesFolder(appId),
  }
  // Without a folder the page reports that it has no file system, and never uses this fallback.
  const folder = new Folder(facts.folder || join(dataFolder, 'files/'))
  const files = new Files(folder)
  await files.cleanUp().catch(ignore('delete unfinished files'))
  const secretKey = await readSecretKey(dataFolder)
  const content = new ContentSites(folder, secretKey)
  const system = new System(folder, scheme, launch)
  await system.cleanUp().catch(ignore('delete the copies of opened files'))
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
  const folderScript = await readFile(join(pageFolder, 'qx-content/web-folder.js'), 'utf8')
  const page = new PageFiles(pageFolder, options.configOverrides)
  const server = new HostServer({ page, files: folder, content, channels, operations })
  const port = await server.listen()
  return {
    port,
    /** Makes a first request. Call it while the browser starts, when this process is idle. */
    warmUp: () => warmUp(port).catch(ignore('warm up the HTTP client')),
    cookie: { name: filesCookie, value: server.cookie },
    introduction: introduce({ secret: server.secret, facts }),
    frameScript: forDownloadedPages(folderScript + frameScript),
    system,
    close: () => server.close(),
  }
}
