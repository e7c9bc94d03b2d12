let container: ShadowRoot | undefined

/** Adds an invisible iframe, in a shadow root so that no query or style sheet finds it. */
export function addHiddenFrame(url?: string): HTMLIFrameElement {
  container ??= document.head
    .appendChild(document.createElement('div'))
    .attachShadow({ mode: 'closed' })
  const frame = document.createElement('iframe')
  if (url) frame.src = url
  return container.appendChild(frame)
}
