import { onBeforeUnmount, ref, watch, type Ref } from 'vue'

/** Collapses a text that exceeds its maximum height, also when it grows as images load. */
export function useShortening(text: Ref<HTMLElement | undefined>, maxHeight: Ref<number>) {
  const isTooHigh = ref(false)
  const isShortened = ref(false)
  let staysWhole = false

  const measure = () => {
    const wasTooHigh = isTooHigh.value
    isTooHigh.value = maxHeight.value > 0 && outerHeight(text.value) > maxHeight.value
    if (isTooHigh.value !== wasTooHigh) isShortened.value = isTooHigh.value && !staysWhole
  }
  const observer = new ResizeObserver(measure)
  onBeforeUnmount(() => observer.disconnect())

  /** Measures anew; call it after rendering a new text. */
  const restart = () => {
    isTooHigh.value = isShortened.value = staysWhole = false
    measure()
    if (text.value && maxHeight.value) observer.observe(text.value)
  }
  /** Shows the text whole, also when it grows. */
  const expand = () => {
    isShortened.value = false
    staysWhole = true
  }
  watch(maxHeight, restart, { flush: 'post' })
  return { isTooHigh, isShortened, restart, expand }
}

/** The height of the text with its negative margins, which make up for its padding. */
function outerHeight(text?: HTMLElement): number {
  return text ? text.offsetHeight + 2 * parseFloat(getComputedStyle(text).marginBlockStart) : 0
}
