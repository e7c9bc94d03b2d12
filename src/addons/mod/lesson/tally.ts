import type { Services } from '@/kernel/services'
import { lookUp, lookUpFirst } from '@/core/util/failures'

/**
 * Counts the attempts and views of each page that the site has in a retake. A count that has grown since a
 * page was sent tells that the page has arrived, although its reply was lost. A second call would count as
 * another attempt.
 */
export class Tally {
  /** `pageIds` is missing if the site does not tell. */
  private constructor(private readonly pageIds?: number[]) {}

  /** As long as nothing `isSent`, a site that fails to count by a fault of its own holds nothing back. */
  static async read(
    qx: Services,
    lessonId: number,
    retake: number,
    siteId?: string,
    isSent = true,
  ) {
    const reading = qx.$qxaModLesson.getRetakeOnline(lessonId, retake, { siteId, cache: 'never' })
    const found = await (isSent ? lookUp(reading) : lookUpFirst(reading))
    return new Tally(found && [...found.attempts, ...found.views].map(({ pageid }) => pageid))
  }

  /** NaN if the site does not tell, which is neither more nor less than any other count. */
  of(pageId: number): number {
    return this.pageIds?.filter((id) => id === pageId).length ?? NaN
  }

  add(pageId: number) {
    this.pageIds?.push(pageId)
  }
}
