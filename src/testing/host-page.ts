/*
 * Waits for the host, then puts a file system, the host client and an HTTP service on `window`,
 * where scripts run in the page from outside can reach them.
 */
import type { Services } from '@/kernel/services'
import { DesktopFiles } from '@/core/components/emulator/files/desktop-files'
import { hostTransport } from '@/core/components/emulator/transfer/host-requests'
import { FileSystem } from '@/core/files'
import { Host } from '@/core/host'
import { waitForHost } from '@/core/host-ready'
import { Http } from '@/core/http'

await waitForHost()

/** A page with only the main process's client, for the desktop tests. */
const host = new Host()
const http = new Http()
// The right side reads the former transport before the assignment, so the new one receives it.
http.transport = hostTransport(host, http.transport)
const files = new FileSystem({} as Services)
if (host.facts) files.useArea(new DesktopFiles(host, host.facts))
Object.assign(window, { files, host, http })
