import { ref, shallowRef } from 'vue'
import { ignore } from '@/kernel/log'
import { useView } from '@/kernel/navigation/view'
import { useServices } from '@/kernel/vue'
import { useDraft } from '@/core/components/course/activity/use-draft'
import { useEditing } from '@/core/components/course/activity/use-editing'
import type { SiteFile } from '@/core/sites/wire'
import { replacePluginfileUrls, restorePluginfileUrls } from '@/core/text/plugin-files'
import { isRefusal } from '@/core/util/failures'
import { pageState, type EditParams } from '../constants'
import { wikiIdOf } from '../history'
import { subwikiBlockId, toIds, type RawIds } from '../ids'
import type { WaitingPage } from '../sync/offline'
import { createPage, findPlace, type SavedPage } from '../sync/save-page'
import { toItem } from '../sync/sync'
import { useEditLock } from './use-edit-lock'

/** Edits a page of the site or one section of it, a page that waits on the device, or a new one. */
export function usePageEditor() {
  const qx = useServices()
  const { $qxaModWiki: wikis, $qxaModWikiOffline: offline, $qxUtil: util } = qx
  const view = useView<EditParams>()
  const { params } = view
  const siteId = qx.$qxSite.getId()
  const draft = useDraft({ title: params.pagetitle ?? '', text: '' })
  const editing = useEditing(draft)
  const lock = useEditLock()
  const isLoaded = ref(false)
  const canEditTitle = ref(!params.pageid && !params.pagetitle)
  /** The page on the site; undefined for a new one. */
  let { pageid } = params
  let ids = toIds({ ...params, wikiid: wikiIdOf(params) })
  /** The embedded files, if the text holds their URLs in place of the site's placeholder. */
  let files: SiteFile[] | undefined
  const waiting = shallowRef<WaitingPage>()
  let release: (() => void) | undefined
  let hasLeft = false

  // Lets the previous screen synchronise when it is entered, which may be before this one is unmounted.
  view.onLeaving(({ back }) => back && release?.())
  view.onDestroyed(() => (hasLeft = true))
  void open()

  async function open() {
    try {
      isLoaded.value = await load()
      if (isLoaded.value || hasLeft) return
      await util.showModal('qx.core.notice', 'qxa.mod_wiki.cannoteditpage')
    } catch (error) {
      if (!hasLeft) util.showErrorModalDefault(error, 'qxa.mod_wiki.errorgetwiki')
    }
    if (!hasLeft) await editing.leave()
  }

  /** Loads the page to edit. Resolves to whether the user may edit it. */
  async function load(): Promise<boolean> {
    if (!wikis.isPluginEnabledForEditing()) return false
    if (subwikiBlockId(ids)) release = await editing.hold(qx.$qxaModWikiSync, toItem(ids))
    return pageid ? loadExisting(pageid) : loadNew()
  }

  async function loadExisting(pageId: number): Promise<boolean> {
    const page = await wikis.getPageContents(pageId)
    if (!page.caneditpage) return false
    await takeIds(page)
    const sentPage = await offline.getNewPage(page.title, ids)
    if (sentPage) {
      // The new page may still wait here, if it has arrived but the site's answer was lost. Sent later, it
      // would replace this edit.
      const sending = qx.$qxaModWikiSync.sync(toItem(sentPage), { ignoreBlock: true })
      await sending.catch(ignore('send the waiting pages'))
    }
    if (await util.isRichTextEditorEnabled()) {
      files = await wikis.getSubwikiFiles(ids).catch(ignore('list the files of the texts'))
    }
    const source = await lock.take(pageId, params.section)
    draft.reset({ title: page.title, text: replacePluginfileUrls(source, files) })
    return true
  }

  /** Takes over a page's own ids, by which it is synchronised. The previous screen may have known others. */
  async function takeIds(page: RawIds) {
    const heldId = subwikiBlockId(ids)
    ids = toIds(page)
    if (!release || heldId === subwikiBlockId(ids)) return
    release()
    release = await editing.hold(qx.$qxaModWikiSync, toItem(ids))
  }

  async function loadNew(): Promise<boolean> {
    const { pagetitle = '' } = params
    const found = pagetitle ? await offline.getNewPage(pagetitle, ids) : undefined
    if (found) await takeIds(found)
    waiting.value = found && (await offline.getNewPage(pagetitle, ids))
    // A synchronisation that was running may have sent the page.
    if (ids.wikiid && pagetitle && !waiting.value) {
      // Reads the list anew for `findPage`, since the cached one may still have a page that is gone.
      await wikis.getSubwikiPages(ids, { cache: 'fallback' }).catch(ignore('list the pages'))
      pageid = await wikis.findPage(ids, pagetitle)
    }
    if (pageid) return loadExisting(pageid)
    if (waiting.value) {
      draft.reset({ text: waiting.value.cachedcontent })
      // If somebody else has used the title since, the user can change it.
      canEditTitle.value = await wikis.isTitleUsed(ids, waiting.value.title)
    }
    return !!subwikiBlockId(ids)
  }

  async function save() {
    if (!pageid && !draft.values.title.trim()) {
      util.showModal('qx.core.notice', 'qxa.mod_wiki.titleshouldnotbeempty')
      return
    }
    let saved: SavedPage | undefined
    let place: Awaited<ReturnType<typeof findPlace>>
    await editing.save(async () => {
      saved = await write()
      place = await findPlace(qx, params, saved)
    }, 'qxa.mod_wiki.errorsavingwiki')
    // The save may have failed because the title is in use, so the user can change it.
    if (!saved && !pageid) canEditTitle.value = true
    if (!saved || hasLeft) return

    if (!saved.pageid && !place) util.showModal('qx.core.success', 'qx.core.datastoredoffline')
    const next = place && opensAfterwards(saved) && { ...place, ...saved }
    const isShown = view.isOnTop()
    if ((await editing.leave()) && next && isShown) await qx.$qxNavigation.go(pageState, next)
  }

  async function write(): Promise<SavedPage> {
    const { title } = draft.values
    const content = restorePluginfileUrls(await draft.html('text'), files)
    if (pageid) {
      await lock.save(content).catch(becomeNewPage)
      return { ...ids, pageid, pagetitle: title }
    }
    if (title !== waiting.value?.title && (await offline.getNewPage(title, ids))) {
      return qx.$qxLang.translateAndReject('qxa.mod_wiki.pageexists')
    }
    return createPage(qx, title, content, ids, waiting.value ?? 'nothing')
  }

  /** Deletes the waiting page that is being edited. */
  async function discard() {
    const page = waiting.value
    if (!page) return
    const remove = () => qx.$qxaModWikiSync.discard(toItem(ids), offline.pages, page)
    if (await editing.discard(remove)) await editing.leave()
  }

  /** Turns a page that was deleted meanwhile into a new one, to save its text. Passes other failures on. */
  async function becomeNewPage(failure: unknown): Promise<never> {
    if (!isRefusal(failure)) throw failure
    // The site also refuses a page that is hidden or locked. Only a list without it shows that it is gone.
    const listed = await wikis
      .getSubwikiPages(ids, { siteId, cache: 'never' })
      .catch(ignore('look for the page'))
    if (!listed || listed.some(({ id }) => id === Number(pageid))) throw failure
    pageid = undefined
    return qx.$qxLang.translateAndReject('qxa.mod_wiki.pagedeleted')
  }

  /**
   * Whether to open the saved page, or only to go back. Without a subwiki, the editor was opened by the edit
   * link of a section, on the page itself.
   */
  function opensAfterwards(saved: SavedPage): boolean {
    const isSamePage = params.pageid
      ? saved.pageid === params.pageid
      : saved.pagetitle === params.pagetitle
    return !isSamePage || (!params.isShownBehind && (!saved.pageid || !!params.subwikiid))
  }

  return {
    values: draft.values,
    canEditTitle,
    moduleId: params.module?.id,
    /** The same for a new page and for one that somebody else has created with this title. */
    subject: () => [subwikiBlockId(ids) || 0, draft.values.title, params.section],
    isLoaded,
    wrongVersionLock: lock.wrongVersionLock,
    waiting,
    save,
    discard,
  }
}
