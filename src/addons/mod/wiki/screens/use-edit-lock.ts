import { onUnmounted, ref } from 'vue'
import { ignore } from '@/kernel/log'
import { useServices } from '@/kernel/vue'
import { qxaModWikiRenewLockTimeout } from '../constants'

/** Holds the site's edit lock on a page or section for as long as the screen lives. */
export function useEditLock() {
  const { $qxaModWiki: wikis, $qxClock: clock } = useServices()
  /** Somebody else has saved the page since it was read. */
  const wrongVersionLock = ref(false)
  let cancelRenewal: (() => void) | undefined
  let isUnmounted = false

  onUnmounted(() => {
    isUnmounted = true
    cancelRenewal?.()
  })

  /** Takes the lock and resolves with the source to edit. */
  async function take(pageId: number, section?: string): Promise<string> {
    const { content = '', version } = await wikis.getPageForEditing(pageId, { section })

    async function renewLock() {
      const renewed = await wikis.getPageForEditing(pageId, { section, lockonly: true })
      if (renewed.version && renewed.version !== version) wrongVersionLock.value = true
    }

    function schedule() {
      cancelRenewal = clock.after(qxaModWikiRenewLockTimeout * 1000, () => {
        schedule()
        renewLock().catch(ignore('renew the edit lock'))
      })
    }

    if (!isUnmounted) schedule()
    return content
  }

  return { take, wrongVersionLock }
}
