const capture = true

/** A Vue plugin for touch keyboards, which compose words: a tap on a button sends the last one, too. */
export const composedText = {
  install() {
    window.addEventListener('compositionstart', hideFromField, { capture })
    window.addEventListener('mousedown', keepPlace, { capture })
  },
}

/** Hides the start of a composition from `v-model`, which would otherwise ignore the text until it ends. */
function hideFromField(event: CompositionEvent) {
  if ((event.target as Element).matches('input, textarea')) event.stopPropagation()
}

/** A tap elsewhere ends the composition. Then Chromium scrolls back to the field, and the click would miss. */
function keepPlace(event: MouseEvent) {
  const areas = event.composedPath().filter((target) => target instanceof Element)
  const places = areas.map((area) => [area, area.scrollTop] as const)
  const scrollBack = () => {
    for (const [area, top] of places) area.scrollTop = top
  }
  const forget = () => window.removeEventListener('compositionend', scrollBack, { capture })
  window.addEventListener('compositionend', scrollBack, { capture })
  window.addEventListener('mouseup', forget, { capture, once: true })
  // Dragging and scroll bars send no mouseup.
  window.addEventListener('compositionstart', forget, { capture, once: true })
}
