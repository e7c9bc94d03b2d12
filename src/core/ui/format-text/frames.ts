import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import { findFrameSource } from '../frames/frame-source'

/**
 * Removes `src` from a text's iframes. Returns the function that loads them, with the same sandbox
 * as `QxFrame`.
 */
export function holdFrames(qx: Services, text: HTMLElement): () => void {
  const held = [...text.querySelectorAll('iframe')].map((frame) => {
    const { href } = new URL(frame.getAttribute('src') ?? '', location.href)
    frame.removeAttribute('src')
    return { frame, href }
  })
  return () => {
    for (const { frame, href } of held)
      void show(qx, frame, href).catch(ignore('show a frame of a text'))
  }
}

async function show(qx: Services, frame: HTMLIFrameElement, href: string): Promise<void> {
  const { address, sandbox } = await findFrameSource(qx, href)
  if (sandbox !== undefined) frame.setAttribute('sandbox', sandbox)
  frame.src = address
}
