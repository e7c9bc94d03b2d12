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
      /** The name of the frame to show it in; empty for the one that asks. */
      target: string
    }

/**
 * Opens what a page in a frame leads to, as the links of the application do. Answers the page that the
 * frame, or one within it, has to show then. Pages can say anything; they get no more than a user could
 * click on.
 */
export async function answerFrame(
  qx: Services,
  folder: string,
  frame: Window,
  { data, source }: MessageEvent,
): Promise<{ page: FrameSource; place: Window } | undefined> {
  const request = (data as { qxFrame?: FrameRequest } | null)?.qxFrame
  if (!request || !navigator.userActivation.isActive) return undefined
  const windows = withInnerFrames(frame)
  const sender = windows.find((window) => window === source)
  if (!sender) return undefined
  if ('link' in request) {
    await openLink(qx, String(request.link), { captureLink: true })
    return undefined
  }
  const path = safeDecodeURIComponent(String(request.file))
  const place = request.target ? findNamed(windows, String(request.target)) : sender
  if (place && isPage(path)) {
    return { page: await findPackagePage(qx, folder, path, String(request.rest)), place }
  }
  await qx.$qxUtil.openFile(`${folder}/${path}`)
  return undefined
}

function withInnerFrames(frame: Window): Window[] {
  return [
    frame,
    ...Array.from({ length: frame.length }, (_, i) => withInnerFrames(frame[i])).flat(),
  ]
}

/** A window of another origin does not tell its name, but gives its frames by theirs. */
function findNamed(windows: Window[], name: string): Window | undefined {
  return windows.find((window) => {
    try {
      return Reflect.get(window.parent, name) === window
    } catch {
      return false
    }
  })
}
