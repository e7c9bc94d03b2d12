/*
 * Downloads a glossary: its entries, their authors' pictures and its files. `fetch` finds the
 * glossary first and then reads the alphabetical list, from which the single entries, the authors
 * and the files are derived. The other lists that the glossary offers are read alongside, and
 * their results are not used here. The reads go through the glossary service with the site id of
 * the given place.
 */
import { ignore } from '@/kernel/log'
import { ActivityPrefetch } from '@/core/components/course/activity/prefetch'
import { offersUpdateCheck } from '@/core/components/course/prefetch/update-check'
import type { Place } from '@/core/components/course/types'
import { lookUp } from '@/core/util/failures'
import { extractDownloadableFilesFromHtmlAsFakeFileObjects } from '@/core/util/html'
import { qxaModGlossaryComponent } from './constants'
import { offeredModes, standardLists, type StandardMode } from './lists'
import type { Entry, GlossaryRecord } from './wire'

export class GlossaryPrefetch extends ActivityPrefetch {
  override readonly component = qxaModGlossaryComponent
  /**
   * Matches `configuration`, `entries` and names that end in `files`, such as `introfiles`. The
   * anchors keep out longer names that merely contain one of these.
   */
  override readonly updatesNames = /^(configuration|.*files|entries)$/
  protected override readonly outdatedUnlessChecked = true

  protected get service() {
    return this.qx.$qxaModGlossary
  }

  async getFiles(at: Place) {
    const glossary = await this.#getGlossary(at)
    const entries = await this.#readList(at, glossary, 'letter_all')
    return this.#listFiles(at, glossary, entries)
  }

  /** Always the same, as a glossary has no version of its own. */
  override async getRevisionAndTimemodified() {
    return { revision: '0', timemod: 0 }
  }

  override async invalidateModule(at: Place): Promise<void> {
    const siteId = at.site.getId()
    // Where the site offers the update check, the cached entries are left valid here. Elsewhere
    // the alphabetical list is invalidated too, as `getFiles` and `fetch` both start from it.
    if (!offersUpdateCheck(at.site)) {
      const { id } = await this.#getGlossary(at)
      await this.service.invalidateList(id, standardLists.letter_all, siteId)
    }
    // Comes last, so that the lookup of the id above can still use the cached glossaries of the
    // course.
    await this.service.invalidateCourseGlossaries(at.courseId, siteId)
  }

  protected async fetch(at: Place) {
    const glossary = await this.#getGlossary(at)
    // The alphabetical list is taken out because `#fetchEntries` reads it in any case, even if the
    // glossary does not offer it.
    const otherModes = offeredModes(glossary.browsemodes).filter((mode) => mode !== 'letter_all')
    await Promise.all([
      this.#fetchEntries(at, glossary),
      ...otherModes.map((mode) => lookUp(this.#readList(at, glossary, mode))),
    ])
  }

  async #fetchEntries(at: Place, glossary: GlossaryRecord) {
    const entries = await this.#readList(at, glossary, 'letter_all')
    const authors = entries.map(({ userid, userpictureurl: picture }) => ({ userid, picture }))
    // An entry that cannot be read on its own does not stop the download, whereas a failure with
    // the authors or the files rejects it.
    await Promise.all([
      ...entries.map(({ id }) =>
        this.service.getEntry(id, { siteId: at.site.getId() }).catch(ignore('read an entry')),
      ),
      this.fetchPeople(at, authors),
      this.queueFiles(at, this.#listFiles(at, glossary, entries)),
    ])
  }

  #listFiles({ module }: Place, glossary: GlossaryRecord, entries: Entry[]) {
    const attached = entries.flatMap(({ attachments = [] }) => attachments)
    // Files shown within a definition are found in its HTML, apart from the attachments. Nothing
    // is merged here, so a file in both places is listed twice.
    const shown = entries.flatMap(({ definition }) =>
      extractDownloadableFilesFromHtmlAsFakeFileObjects(definition),
    )
    return [...this.getIntroFilesFromInstance(module, glossary), ...attached, ...shown]
  }

  #readList({ site }: Place, { id }: GlossaryRecord, mode: StandardMode) {
    return this.service.fetchAllEntries(id, standardLists[mode], { siteId: site.getId() })
  }

  #getGlossary({ module, courseId, site }: Place) {
    return this.service.getGlossary(courseId, module.id, { siteId: site.getId() })
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxaModGlossaryPrefetchHandler: GlossaryPrefetch
  }
}
