import { wordsOf } from '@/core/text/markup'
import type { OfflineNote } from './offline'
import type { NoteLists, SiteNote } from './wire'

type NoteText = Pick<OfflineNote, 'userid' | 'publishstate' | 'content' | 'sent'>

/** The ids of the site's notes that read like this one. */
export function findLookAlikes(note: NoteText, onSite: NoteLists<SiteNote>): number[] {
  const { userid, publishstate, content, sent = content } = note
  return (onSite[`${publishstate}notes`] ?? [])
    .filter((each) => each.userid === userid && wordsOf(each.content) === wordsOf(sent))
    .map(({ id }) => id)
}

/**
 * The waiting notes that have arrived on the site, although no answer came back. Each note of the site
 * accounts for one waiting note at most.
 */
export function findArrived(waiting: OfflineNote[], onSite: NoteLists<SiteNote>): OfflineNote[] {
  const matched = new Set<number>()
  return waiting.filter((note) => {
    const { lookAlikes } = note
    if (!lookAlikes) return false
    const isNew = (id: number) => !lookAlikes.includes(id) && !matched.has(id)
    const match = findLookAlikes(note, onSite).find(isNew)
    if (match !== undefined) matched.add(match)
    return match !== undefined
  })
}
