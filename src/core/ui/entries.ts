import { onUnmounted, reactive } from 'vue'

/**
 * Fills the reactive record of a handler's list entry each time the entry is mounted, and may keep
 * updating it. Can return a cleanup function.
 */
export type EntryInitialiser<Entry> = (entry: Entry) => (() => void) | void

interface Initialised<Entry> {
  handler: { getController(): EntryInitialiser<Entry> }
  priority: number
}

/** The entries of a registry as remote add-ons know them. Reactive, like the registry's own. */
export const listControllers = <Entry>(entries: readonly Initialised<Entry>[]) =>
  entries.map(({ handler, priority }) => ({ controller: handler.getController(), priority }))

/** Creates and initialises an entry's record, and cleans up on unmount. */
export function useEntry<Entry extends object>(
  initialise: EntryInitialiser<Entry>,
  empty: Entry,
): Entry {
  const entry = reactive(empty) as Entry
  const cleanup = initialise(entry)
  if (cleanup) onUnmounted(cleanup)
  return entry
}
