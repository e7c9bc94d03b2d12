/*
 * Answers each request with a file from `PageFiles` and turns a failure into a 404, or into a
 * broken connection if the headers are already out.
 */
import { createServer, type Server } from 'node:http'
import { ignore } from '../log.ts'
import { PageFiles, type ConfigOverrides } from './page-files.ts'

/** Serves the page to any browser of this machine, without the main process's services. */
export function servePage(
  pageFolder: string,
  port: number,
  overrides?: ConfigOverrides,
): Promise<Server> {
  const page = new PageFiles(pageFolder, overrides)
  const server = createServer(async (request, response) => {
    try {
      // The query is cut off before decoding, so an encoded `%3F` stays part of the file name. A
      // malformed escape throws and ends as a 404.
      await page.send(request, response, decodeURIComponent((request.url ?? '/').split(/[?#]/)[0]))
    } catch (error) {
      ignore('serve a file of the page')(error)
      if (response.headersSent) response.destroy()
      else response.writeHead(404).end()
    }
  })
  return new Promise((resolve, reject) => {
    // The promise rejects if listening fails, for instance because the port is taken.
    server.once('error', reject).listen(port, '127.0.0.1', () => resolve(server))
  })
}
