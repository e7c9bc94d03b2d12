/*
 * Decides whether books can be used on a site, reads a chapter's markup and reports views. Reading
 * relies on a `ContentsMap` made beforehand, which gives each chapter's document and the files it
 * names.
 */
import { ContentService } from '@/core/components/course/activity/content/service'
import type { ContentRecord } from '@/core/components/course/activity/content/wire'
import type { ContentsMap } from './chapters'

export const qxaModBookComponent = 'qxaModBook'

/** Books: chapters and subchapters, each an HTML document with files of its own. */
export class Book extends ContentService<ContentRecord> {
  readonly component = qxaModBookComponent

  override async isPluginEnabled(siteId?: string): Promise<boolean> {
    const site = await this.site(siteId)
    return site.isVersionGreaterEqualThan('2.9') && site.canDownloadFiles()
  }

  /** The chapter's markup, with the site's addresses in place of relative ones. */
  getChapterContent(map: ContentsMap, chapterId: string, moduleId: number): Promise<string> {
    // An unknown chapter gives an empty object, so it ends in the same rejection, without a
    // reason, as a chapter that has no document.
    const { indexUrl, indexSize, indexTime, paths = {} } = map[chapterId] ?? {}
    if (!indexUrl) return Promise.reject()
    const file = { fileurl: indexUrl, filesize: indexSize, timemodified: indexTime }
    return this.readHtml(file, moduleId, paths)
  }

  override async logView(bookid: number, chapterid?: string): Promise<void> {
    if (!bookid) return Promise.reject()
    const { status } = await this.report('mod_book_view_book', { bookid, chapterid })
    // The site can answer and still not have recorded the view, so a falsy status counts as a
    // failure for the caller.
    if (!status) return Promise.reject()
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxaModBook: Book
  }
}
