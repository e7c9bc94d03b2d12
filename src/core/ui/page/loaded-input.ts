import { computed, ref, shallowRef, watch, type Ref } from 'vue'
import { copy, isSameJson } from '@/core/util/records'

/**
 * The value of controls that loaded data fills. Screens load again at any moment, such as after a
 * synchronisation in the background, so a load replaces only what the user has not changed:
 *
 *   const { value: answers } = useLoadedInput(() => initialAnswers(props.questions))
 *
 * The members of a record are judged one by one, anything else as a whole. While `read` returns
 * undefined, the value stays.
 */
export function useLoadedInput<T>(read: () => T) {
  const loaded = shallowRef(copy(read()))
  const value = ref(copy(loaded.value)) as Ref<T>

  watch(read, (next) => {
    if (next === undefined) return
    const merged = merge(value.value, loaded.value, next)
    loaded.value = copy(next)
    if (!isSameJson(merged, value.value)) value.value = merged
  })

  return {
    value,
    /** Whether the user has changed anything since it was loaded or saved. */
    isChanged: computed(() => !isSameJson(value.value, loaded.value)),
    /** Call it after a save: the next load may replace everything again. */
    markSaved: () => void (loaded.value = copy(value.value)),
  }
}

/** `next` with the user's changes, which are the difference between `loaded` and `edited`. */
function merge<T>(edited: T, loaded: T, next: T): T {
  if (isSameJson(edited, loaded)) return copy(next)
  if (!isRecord(edited) || !isRecord(loaded) || !isRecord(next)) return edited
  const added = Object.entries(edited).filter(([name]) => !Object.hasOwn(loaded, name))
  const members = Object.entries(next).map(([name, member]) => [
    name,
    merge(edited[name], loaded[name], member),
  ])
  return Object.fromEntries([...added, ...members]) as T
}

function isRecord(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null && !Array.isArray(value)
}
