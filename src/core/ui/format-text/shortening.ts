import { onBeforeUnmount, ref, watch, type Ref } from 'vue'

/** Cuts a text that is higher than it may be, also when images make it so later on. */
export function useShortening(text: Ref<HTMLElement | undefined>, maxHeight: Ref<number>) {
  const isTooHigh = ref(false)
  const isShortened = ref(false)

  const measure = () => {
    const wasTooHigh = isTooHigh.value
    isTooHigh.value = maxHeight.value > 0 && (text.value?.offsetHeight ?? 0) > maxHeight.value
    if (isTooHigh.value !== wasTooHigh) isShortened.value = isTooHigh.value
  }
  const observer = new ResizeObserver(measure)
  onBeforeUnmount(() => observer.disconnect())

  /** To be called when there is another text. */
  const restart = () => {
    isTooHigh.value = isShortened.value = false
    measure()
    if (text.value && maxHeight.value) observer.observe(text.value)
  }
  watch(maxHeight, restart, { flush: 'post' })
  return { isTooHigh, isShortened, restart }
}
