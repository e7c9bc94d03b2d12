import type { Services } from '@/kernel/services'
import { openLink } from '../links/links'
import { assemblePage, isPage, type FrameSource } from './frame-source'
import { pathOfFile } from './package-site'

/** The message that `frame-script.js` posts from a downloaded page. */
type FrameRequest =
  | { link: string }
  | {
      /** The file's path in the package; `rest` is the URL's query and fragment. */
      file: string
      rest: string
      /** The name of the target frame; empty for the sender. */
      target: string
    }

/**
 * Handles a message from a downloaded page: opens the link or file, or returns the page to load and
 * the frame to load it in: only an assembled one cannot navigate by itself. A page for a new window gets a
 * screen of its own, with this title. Messages are untrusted, so they need user activation and can do no more
 * than a link.
 */
export async function handleFrameRequest(
  qx: Services,
  { folder, isAssembled }: Pick<FrameSource, 'folder' | 'isAssembled'>,
  frame: Window,
  { data, source }: MessageEvent,
  title = '',
): Promise<{ page: FrameSource; place: Window } | undefined> {
  const request = (data as { qxFrame?: FrameRequest } | null)?.qxFrame
  if (!folder || !request || !navigator.userActivation.isActive) return undefined
  const windows = withInnerFrames(frame)
  const sender = windows.find((window) => window === source)
  if (!sender) return undefined
  if ('link' in request) {
    await openLink(qx, String(request.link), { captureLink: true })
    return undefined
  }
  const path = pathOfFile(String(request.file))
  const rest = String(request.rest)
  if (isPage(path)) {
    const place = isAssembled && findTarget(windows, sender, String(request.target))
    if (place) return { page: await assemblePage(qx, folder, path, rest), place }
    const url = (await qx.$qxFS.getFile(`${folder}/${path}`)).toURL() + rest
    // Stands in for the click, which the window does not see in a frame: a screen that seems to open by
    // itself takes no clicks at first. Nor does one that is still being animated.
    dispatchEvent(new PointerEvent('pointerdown'))
    await qx.$qxNavigation.go('site.iframe-view', { title, url }, { animate: false })
  } else {
    await qx.$qxUtil.openFile(`${folder}/${path}`)
  }
  return undefined
}

function withInnerFrames(frame: Window): Window[] {
  return [
    frame,
    ...Array.from({ length: frame.length }, (_, i) => withInnerFrames(frame[i])).flat(),
  ]
}

/** The frame that a link's target names; none for a new window. */
function findTarget(windows: Window[], sender: Window, target: string): Window | undefined {
  if (!target) return sender
  if (/^_parent$/i.test(target)) return windows.includes(sender.parent) ? sender.parent : sender
  if (/^_top$/i.test(target)) return windows[0]
  // A cross-origin window hides its name, but its parent exposes it by name.
  return windows.find((window) => {
    try {
      return Reflect.get(window.parent, target) === window
    } catch {
      return false
    }
  })
}
