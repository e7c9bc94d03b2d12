import type { Services } from '@/kernel/services'
import { safeDecodeURIComponent } from '@/core/text/decoding'
import { openLink } from '../links/links'
import { findPackagePage, isPage, type FrameSource } from './frame-source'

/** What a page of a package asks for; `frame-script.js` sends it. */
type FrameRequest =
  | { link: string }
  | {
      /** The path of a file in the package, and what its address has after that. */
      file: string
      rest: string
      isElsewhere: boolean
    }

/**
 * Opens what a page in a frame leads to, as the links of the application do. Answers what the frame
 * itself has to show then. Pages can say anything; they get no more than a user could click on.
 */
export async function answerFrame(
  qx: Services,
  folder: string,
  message: unknown,
): Promise<FrameSource | undefined> {
  const request = (message as { qxFrame?: FrameRequest } | null)?.qxFrame
  if (!request || !navigator.userActivation.isActive) return undefined
  if ('link' in request) {
    await openLink(qx, String(request.link), { captureLink: true })
    return undefined
  }
  const path = safeDecodeURIComponent(String(request.file))
  if (isPage(path) && !request.isElsewhere) {
    return findPackagePage(qx, folder, path, String(request.rest))
  }
  await qx.$qxUtil.openFile(`${folder}/${path}`)
  return undefined
}
