import type { Services } from '@/kernel/services'

/**
 * Counts the attempts and views of each page that the site has in a retake. A count that has grown since a
 * page was sent tells that the page has arrived, although its reply was lost. A second call would count as
 * another attempt.
 */
export class Tally {
  private constructor(private readonly pageIds: number[]) {}

  static async read(qx: Services, lessonId: number, retake: number, siteId?: string) {
    const { attempts, views } = await qx.$qxaModLesson.getRetakeOnline(lessonId, retake, {
      siteId,
      cache: 'never',
    })
    return new Tally([...attempts, ...views].map(({ pageid }) => pageid))
  }

  of(pageId: number): number {
    return this.pageIds.filter((id) => id === pageId).length
  }

  add(pageId: number) {
    this.pageIds.push(pageId)
  }
}
