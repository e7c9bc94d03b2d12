import type { Services } from '@/kernel/services'

/**
 * How many attempts or views of each page the site has in a retake. The site would count a page that
 * is sent twice as two attempts, so this tells whether one whose answer was lost has arrived. It may
 * be too high, which repeats a page, but never too low, which would lose one.
 */
export class Tally {
  private constructor(private readonly pageIds: number[]) {}

  static async read(qx: Services, lessonId: number, retake: number, siteId?: string) {
    const { attempts, views } = await qx.$qxaModLesson.getRetakeOnline(lessonId, retake, {
      siteId,
      cache: 'never',
    })
    return new Tally([...attempts, ...views].map(({ pageid }) => Number(pageid)))
  }

  of(pageId: number): number {
    return this.pageIds.filter((id) => id === pageId).length
  }

  add(pageId: number) {
    this.pageIds.push(pageId)
  }
}
