/*
 * Downloads a wiki for offline use and tells its size and time of change. Nearly everything starts
 * from the wiki's record, from which the page list and the file list are read. `fetch` then
 * gathers pages, files, owners, groups and module data side by side.
 */
import { ignore } from '@/kernel/log'
import { ActivityPrefetch } from '@/core/components/course/activity/prefetch'
import { offersUpdateCheck } from '@/core/components/course/prefetch/update-check'
import type { Place } from '@/core/components/course/types'
import { sumFileSizes } from '@/core/util/sizes'
import { qxaModWikiComponent } from './constants'

export class WikiPrefetch extends ActivityPrefetch {
  override readonly component = qxaModWikiComponent
  /**
   * The whole name has to match: `introfiles` and `pages` do, `subpages` does not.
   */
  override readonly updatesNames = /^(.*files|pages)$/

  protected get service() {
    return this.qx.$qxaModWiki
  }

  /**
   * Besides the general check, the current site must offer the call that lists a subwiki's files.
   */
  override async isEnabled(): Promise<boolean> {
    return (await super.isEnabled()) && this.qx.$qxSite.wsAvailable('mod_wiki_get_subwiki_files')
  }

  async getFiles(at: Place) {
    const wiki = await this.#getWiki(at)
    const files = await this.service.getWikiFileList(wiki, { siteId: at.site.getId() })
    return [...this.getIntroFilesFromInstance(at.module, wiki), ...files]
  }

  /** The size of the files and pages. What cannot be listed is left out, and the size is then not a total. */
  override async getDownloadSize(at: Place) {
    const [files, pages] = await Promise.all([
      this.getFiles(at).catch(ignore('list the files')),
      this.#getPages(at).catch(ignore('list the pages')),
    ])
    // Page texts are counted like files, and a page without `contentsize` adds 0.
    const texts = (pages ?? []).map(({ contentsize = 0 }) => ({ filesize: contentsize }))
    const { size, total } = sumFileSizes([...(files ?? []), ...texts])
    return { size, total: total && !!files && !!pages }
  }

  override async getTimemodified(at: Place): Promise<number> {
    const [ofFiles, pages] = await Promise.all([super.getTimemodified(at), this.#getPages(at)])
    // The latest change counts: with files from 50 and pages from 40 and 70 the result is 70.
    // Without pages, the time of the files remains.
    return Math.max(ofFiles, ...pages.map(({ timemodified }) => timemodified))
  }

  override invalidateModule({ module, courseId, site }: Place): Promise<void> {
    return offersUpdateCheck(site)
      ? this.service.invalidateWikiData(courseId, site.getId())
      : this.service.invalidateAnswers(module.id, courseId, site.getId())
  }

  protected async fetch(at: Place) {
    const { $qxCourse: course, $qxGroups: groups } = this.qx
    const { module, courseId } = at
    const siteId = at.site.getId()
    const { id } = await this.#getWiki(at)
    // The parts do not depend on each other's results. If one without its own `catch` fails, the
    // download fails.
    await Promise.all([
      this.#fetchPages(at),
      this.#fetchOwners(id, siteId),
      this.getFiles(at).then((files) => this.queueFiles(at, files)),
      groups.getActivityGroupInfo(module.id, false, undefined, siteId),
      // With these two reads, links between pages find their course and their module offline.
      course.getModuleBasicInfoByInstance(id, 'wiki', siteId).catch(ignore('read the module')),
      course.getModuleBasicInfo(module.id, siteId).catch(ignore('read the module')),
      course.getModule(module.id, courseId, undefined, false, false, siteId),
    ])
  }

  /** A page that has not changed since the last download is fetched only if the cache lacks it. */
  async #fetchPages(at: Place) {
    const { $qxFilepool: pool } = this.qx
    const siteId = at.site.getId()
    const since = await pool.getPackageTimemodified(siteId, this.component, at.module.id)
    // With a last download at 100, a page changed at 120 bypasses the cache, while one changed at
    // 100 may come from it at any age.
    const pages = (await this.#getPages(at)).map(({ id, timemodified }) =>
      this.service.getPageContents(id, {
        siteId,
        cache: timemodified > since ? 'never' : 'any-age',
      }),
    )
    // Files inside the texts are queued only once all pages are read, so a single page that fails
    // stops this step.
    const texts = (await Promise.all(pages)).map(({ cachedcontent }) => cachedcontent)
    await this.queueFilesOfTexts(at, texts)
  }

  /** Reads the users who have a subwiki, since the subwiki picker shows their names. */
  async #fetchOwners(wikiId: number, siteId: string) {
    const subwikis = await this.service.getSubwikis(wikiId, { siteId })
    // A `userid` of 0 means no owner and passes through `Promise.all` as a plain value. A profile
    // that cannot be read does not fail the download.
    const profiles = subwikis.map(
      ({ userid }) =>
        userid &&
        this.qx.$qxUser.getProfile(userid, undefined, true, siteId).catch(ignore('read a profile')),
    )
    await Promise.all(profiles)
  }

  /**
   * Failures are left to the callers: the size goes on without the pages, while the time of change
   * and the download fail.
   */
  async #getPages(at: Place) {
    return this.service.getWikiPageList(await this.#getWiki(at), { siteId: at.site.getId() })
  }

  #getWiki({ module, courseId, site }: Place) {
    return this.service.getWiki(courseId, module.id, 'coursemodule', { siteId: site.getId() })
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxaModWikiPrefetchHandler: WikiPrefetch
  }
}
