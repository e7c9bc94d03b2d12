import type { Services } from '@/kernel/services'
import { findFrameSource } from '../frames/frame-source'

/**
 * Takes the addresses out of the frames of a text. Answers what has them show their pages, with the
 * rights that pages have everywhere in the application.
 */
export function holdFrames(qx: Services, text: HTMLElement): () => void {
  const held = [...text.querySelectorAll('iframe')].map((frame) => {
    const { href } = new URL(frame.getAttribute('src') ?? '', location.href)
    frame.removeAttribute('src')
    return { frame, href }
  })
  return () => {
    for (const { frame, href } of held) void show(qx, frame, href).catch(() => {})
  }
}

async function show(qx: Services, frame: HTMLIFrameElement, href: string): Promise<void> {
  const { address, sandbox } = await findFrameSource(qx, href)
  if (sandbox !== undefined) frame.setAttribute('sandbox', sandbox)
  frame.src = address
}
