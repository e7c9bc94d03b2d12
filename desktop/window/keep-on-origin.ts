import type { BrowserContext, Page } from 'playwright-core'
import { ignore } from '../log.ts'

/**
 * Aborts every navigation of a window to another origin, whoever asks for it: a link in an editor,
 * a script, or something dropped on the window. The window has no address bar to tell them apart.
 */
export async function keepOnOrigin(context: BrowserContext, page: Page, origin: string) {
  const session = await context.newCDPSession(page)
  const { frameTree } = await session.send('Page.getFrameTree')
  session.on('Fetch.requestPaused', ({ requestId, frameId, request }) => {
    const isLeaving = frameId === frameTree.frame.id && new URL(request.url).origin !== origin
    const answered = isLeaving
      ? session.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' })
      : session.send('Fetch.continueRequest', { requestId })
    answered.catch(ignore('answer a navigation of a closing window'))
  })
  await session.send('Fetch.enable', { patterns: [{ urlPattern: '*', resourceType: 'Document' }] })
}
