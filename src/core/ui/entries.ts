import { onUnmounted, reactive } from 'vue'

/**
 * Fills the record from which an entry of a list is drawn, each time the entry is put on a screen. It
 * may go on changing the record; what it answers ends that when the entry goes.
 */
export type EntryInitialiser<Entry> = (entry: Entry) => (() => void) | void

/** The record of an entry, for the component that draws it. */
export function useEntry<Entry extends object>(
  initialise: EntryInitialiser<Entry>,
  empty: Entry,
): Entry {
  const entry = reactive(empty) as Entry
  const end = initialise(entry)
  if (end) onUnmounted(end)
  return entry
}
