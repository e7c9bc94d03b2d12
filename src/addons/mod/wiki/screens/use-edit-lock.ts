import { computed, onUnmounted, ref } from 'vue'
import { ignore } from '@/kernel/log'
import { useServices } from '@/kernel/vue'
import { qxaModWikiRenewLockTimeout } from '../constants'
import { isSamePage } from '../sync/sync'

/** Holds the site's edit lock on a page or section for as long as the screen lives. */
export function useEditLock() {
  const { $qxaModWiki: wikis, $qxClock: clock, $qxLang: language, $qxSite: site } = useServices()
  const siteId = site.getId()
  /** The version by somebody else that the user was last told of. */
  const toldVersion = ref<number>()
  let held: { pageId: number; section?: string; version?: number; content: string } | undefined
  let sentText: string | undefined
  let cancelRenewal: (() => void) | undefined
  let isUnmounted = false

  onUnmounted(() => {
    isUnmounted = true
    cancelRenewal?.()
  })

  /** Takes the lock and resolves with the source to edit. */
  async function take(pageId: number, section?: string): Promise<string> {
    const { content = '', version } = await wikis.getPageForEditing(pageId, { section, siteId })
    held = { pageId, section, version, content }
    if (!isUnmounted) scheduleRenewal()
    return content
  }

  function scheduleRenewal() {
    cancelRenewal = clock.after(qxaModWikiRenewLockTimeout * 1000, () => {
      scheduleRenewal()
      // Tells only of the first newer version. The user hears of later ones when saving.
      const tell = (newer?: number) => void (toldVersion.value ??= newer)
      renew().then(tell, ignore('renew the edit lock'))
    })
  }

  /**
   * Renews the lock. Resolves with the page's version if somebody else has changed the edited text meanwhile.
   */
  async function renew(): Promise<number | undefined> {
    if (!held) return undefined
    const { pageId, section, content: source } = held
    const how = { section, lockonly: true, siteId }
    const { version } = await wikis.getPageForEditing(pageId, how)
    if (!version || version === held.version) return undefined
    const { content = '' } = await wikis.getPageForEditing(pageId, { section, siteId })
    // The new version may be the user's own, from a save whose answer was lost.
    const isOwn = sentText !== undefined && isSamePage(content, await site.asSent(sentText))
    // If the edited text is the same, somebody has only changed another section.
    if (!isOwn && content !== source) return version
    held.version = version
    return undefined
  }

  /**
   * Saves the text. First renews the lock, which lapses while the device sleeps or is offline: somebody else may
   * hold it by now, or have saved changes that nobody may replace without having been told.
   */
  async function save(text: string): Promise<void> {
    if (!held) return Promise.reject()
    const newer = await renew()
    if (newer && newer !== toldVersion.value) {
      toldVersion.value = newer
      return language.translateAndReject('qxa.mod_wiki.wrongversionlock')
    }
    sentText = text
    await wikis.editPage(held.pageId, text, held.section, siteId)
  }

  return { take, save, wrongVersionLock: computed(() => toldVersion.value !== undefined) }
}
