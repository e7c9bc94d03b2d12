const capture = true

/** A Vue plugin: a tap on a button also sends the word that a touch keyboard is still composing. */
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
  // No mouseup follows a drag or a press on a scroll bar, so the next composition also removes the listener.
  window.addEventListener('compositionstart', forget, { capture, once: true })
}
