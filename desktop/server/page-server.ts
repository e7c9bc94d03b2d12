import { createServer, type Server } from 'node:http'
import { Folder } from '../files/folder.ts'
import { sendFile } from './send-file.ts'

/** Serves the page to any browser of this machine, without the main process's services. */
export function servePage(pageFolder: string, port: number): Promise<Server> {
  const folder = new Folder(pageFolder)
  const server = createServer(async (request, answer) => {
    try {
      const path = decodeURIComponent((request.url ?? '/').split(/[?#]/)[0])
      await sendFile(request, answer, await folder.locate(path === '/' ? 'index.html' : `.${path}`))
    } catch {
      if (answer.headersSent) answer.destroy()
      else answer.writeHead(404).end()
    }
  })
  return new Promise((resolve, reject) => {
    server.once('error', reject).listen(port, '127.0.0.1', () => resolve(server))
  })
}
