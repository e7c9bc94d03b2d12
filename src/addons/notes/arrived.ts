import { toPlainText } from '@/core/text/markup'
import type { Note } from './notes'
import type { OfflineNote } from './offline'
import type { NoteLists } from './wire'

/** Seconds by which a note on the site may look older: clock skew, and the request's timeout. */
const timeTolerance = 600

/** The site stores the text as HTML, and may add markup and whitespace. */
const wordsOf = (html: string) => toPlainText(html).replace(/\s/g, '')

/**
 * The unconfirmed notes that the site has, so that only their answer was lost. A note of the site
 * accounts for one waiting note at most.
 */
export function findArrived(waiting: OfflineNote[], onSite: NoteLists<Note>): OfflineNote[] {
  const matched = new Set<Note>()
  return waiting.filter(({ unconfirmed, publishstate, userid, content, created }) => {
    const match = onSite[`${publishstate}notes`]?.find(
      (note) =>
        !matched.has(note) &&
        note.userid === userid &&
        note.lastmodified >= created - timeTolerance &&
        wordsOf(note.content) === wordsOf(content),
    )
    return unconfirmed && match && matched.add(match)
  })
}
