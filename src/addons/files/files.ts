/*
 * Lists the private and site files, tells which parts of them are available, and moves uploads
 * from the draft area to the private files. The synchronous checks look at the current site, while
 * the asynchronous methods first fetch a site, by id where they accept one. Reading and
 * invalidating build their cache keys with the same helpers from the listing module, and have to
 * go on doing so, or outdated lists would stay in use.
 */
import type { Services } from '@/kernel/services'
import type { Site } from '@/core/sites/site'
import {
  cacheKeyOf,
  cacheKeyPrefix,
  privateRoot,
  siteRoot,
  toListedEntry,
  type Listing,
  type ListParams,
  type Root,
} from './listing'

const listFunction = 'core_files_get_files'
const moveFunction = 'core_user_add_user_private_files'

/** The user's private files and the site's files. */
export class Files {
  constructor(private readonly qx: Services) {}

  /**
   * One usable part is enough: the add-on stays enabled for uploading even when both trees are
   * disabled.
   */
  isPluginEnabled(): boolean {
    return this.canViewPrivateFiles() || !this.isSiteFilesDisabledInSite() || this.canUpload()
  }

  canAccessFiles(): boolean {
    return !!this.#current?.wsAvailable(listFunction)
  }

  canViewPrivateFiles(): boolean {
    const isAllowed = !!this.#current?.canAccessMyFiles()
    return isAllowed && this.canAccessFiles() && !this.isPrivateFilesDisabledInSite()
  }

  /**
   * Does not depend on canAccessFiles, so uploading can be possible where listing is not.
   */
  canUpload(): boolean {
    const site = this.#current
    return !!site?.canAccessMyFiles() && site.canUploadFiles() && !this.isUploadDisabledInSite()
  }

  async getFiles(params: ListParams): Promise<Listing> {
    const site = await this.#site()
    // The same params form the request and the cache key, so each folder is kept on its own.
    const { files } = await site.read(listFunction, params, { cacheKey: cacheKeyOf(params) })
    return { entries: files.map(toListedEntry), count: files.length }
  }

  async getMyFiles(): Promise<Listing> {
    // The root of the private files depends on the user id, so the site is needed before the
    // request can be built.
    return this.getFiles(privateRoot((await this.#site()).getUserId()))
  }

  getSiteFiles(): Promise<Listing> {
    return this.getFiles(siteRoot)
  }

  /** Invalidates the list of a folder, whose `link` is the `path`; without one, that of the root itself. */
  async invalidateDirectory(root?: Root, path?: string, siteId?: string): Promise<void> {
    const site = await this.#site(siteId)
    // Any root other than 'my', also a missing one, means the site files.
    const rootParams = root === 'my' ? privateRoot(site.getUserId()) : siteRoot
    // A folder's link is its list parameters as JSON, which give the same key as in getFiles. The
    // root plays no part then, and a path that is not valid JSON makes the method reject.
    await site.invalidateWsCacheForKey(cacheKeyOf(path ? JSON.parse(path) : rootParams))
  }

  async invalidateMyFiles(): Promise<void> {
    // Works by prefix and so reaches the lists of subfolders too, where invalidateDirectory drops
    // a single one.
    await (await this.#site()).invalidateWsCacheForKeyStartingWith(cacheKeyPrefix('my'))
  }

  async invalidateSiteFiles(): Promise<void> {
    await (await this.#site()).invalidateWsCacheForKeyStartingWith(cacheKeyPrefix('site'))
  }

  async canMoveFromDraftToPrivate(siteId?: string): Promise<boolean> {
    return (await this.#site(siteId)).wsAvailable(moveFunction)
  }

  /** Whether an upload still has to be moved to the private files. Before release 3.1, sites put it there. */
  async shouldMoveFromDraftToPrivate(siteId?: string): Promise<boolean> {
    return (await this.#site(siteId)).isVersionGreaterEqualThan('3.1.0')
  }

  async moveFromDraftToPrivate(draftId: number, siteId?: string): Promise<void> {
    const site = await this.#site(siteId)
    // The site is not expected to send anything back, so callers learn only that the call went
    // through.
    await site.write(moveFunction, { draftid: draftId }, { responseExpected: false })
  }

  /** Whether uploads work: release 3.1.0 puts them into the draft area, but cannot move them out of it. */
  async versionCanUploadFiles(siteId?: string): Promise<boolean> {
    const site = await this.#site(siteId)
    // Release 3.0 falls through to the last line and gives true, 3.1.0 gives false there, and from
    // 3.1.1 on it depends on whether the site offers the move function.
    if (site.isVersionGreaterEqualThan('3.1.1')) return this.canMoveFromDraftToPrivate(siteId)
    return !site.isVersionGreaterEqualThan('3.1.0')
  }

  /**
   * Without a site nothing counts as disabled. The same holds for the three checks that follow.
   */
  isDisabledInSite(site = this.#current): boolean {
    return !!site?.isFeatureDisabled('$qxSideMenuDelegate_qxaFiles')
  }

  isPrivateFilesDisabledInSite(site = this.#current): boolean {
    return !!site?.isFeatureDisabled('files_privatefiles')
  }

  isSiteFilesDisabledInSite(site = this.#current): boolean {
    return !!site?.isFeatureDisabled('files_sitefiles')
  }

  isUploadDisabledInSite(site = this.#current): boolean {
    return !!site?.isFeatureDisabled('files_upload')
  }

  async isDisabled(siteId?: string): Promise<boolean> {
    // The fetched site is handed over explicitly, so the default of the synchronous check, the
    // current site, is not used.
    return this.isDisabledInSite(await this.#site(siteId))
  }

  async isPrivateFilesDisabled(siteId?: string): Promise<boolean> {
    return this.isPrivateFilesDisabledInSite(await this.#site(siteId))
  }

  async isSiteFilesDisabled(siteId?: string): Promise<boolean> {
    return this.isSiteFilesDisabledInSite(await this.#site(siteId))
  }

  async isUploadDisabled(siteId?: string): Promise<boolean> {
    return this.isUploadDisabledInSite(await this.#site(siteId))
  }

  #site(siteId?: string): Promise<Site> {
    return this.qx.$qxSitesManager.getSite(siteId)
  }

  /**
   * Read anew on each access, so a switch of sites takes effect at once. It is undefined while no
   * site is current, hence the optional calls in the checks.
   */
  get #current(): Site | undefined {
    return this.qx.$qxSitesManager.getCurrentSite()
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxaFiles: Files
  }
}
