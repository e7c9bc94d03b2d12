import { ExpectedError } from '@/kernel/log'
import { addHiddenFrame } from '@/core/util/hidden-frame'

/** A page of the application's origin without its content security policy; the file tells why. */
export const blankPageUrl = new URL(`${import.meta.env.BASE_URL}blank.html`, document.baseURI).href

type Navigate = (frame: Window, url: string) => void

let loader: Promise<Navigate> | undefined

/** Loads a URL into a frame in such a way that a blob: document does not inherit the page's policy. */
export async function navigateFrame(frame: Window, url: string): Promise<void> {
  loader ??= openLoader().catch((error) => {
    loader = undefined
    throw error
  })
  const navigate = await loader
  navigate(frame, url)
}

async function openLoader(): Promise<Navigate> {
  const frame = addHiddenFrame(blankPageUrl)
  await new Promise((resolve) => frame.addEventListener('load', resolve))
  const page = frame.contentDocument?.defaultView as { navigateFrame?: Navigate } | undefined
  if (page?.navigateFrame) return page.navigateFrame
  frame.remove()
  throw new ExpectedError('blank.html could not be loaded.')
}
