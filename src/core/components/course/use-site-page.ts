import { onUnmounted } from 'vue'
import type { Services } from '@/kernel/services'
import { useServices } from '@/kernel/vue'
import { useAttention } from '@/core/ui/attention'

/** The components whose pages were opened on the site, maybe by a player that has closed since. */
const opened = new Set<string | undefined>()

/** Like the function of `useSitePage`, for what does not outlast the visit to the site. */
export function openSitePage({ $qxSite: site }: Services, url: string, component?: string) {
  opened.add(component)
  return site.openInBrowserWithAutoLoginIfSameSite(url)
}

/**
 * Opens an activity's page on the site, for what the application cannot do. What shows the activity, or is changed
 * by the work in it, loads again when the user returns.
 */
export function useSitePage(component?: string) {
  const qx = useServices()
  const changes = [...(component ? [component] : []), 'grades', 'completion', 'timeline']
  useAttention(() => opened.has(component) && qx.$qxSite.noteChange(...changes))
  onUnmounted(() => opened.delete(component))

  return (url: string) => openSitePage(qx, url, component)
}
