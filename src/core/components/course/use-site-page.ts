import { onUnmounted } from 'vue'
import type { Services } from '@/kernel/services'
import { useServices } from '@/kernel/vue'
import { useAttention } from '@/core/ui/attention'

/**
 * The components of the activities whose pages were opened on the site, also by a player that has closed since.
 * `undefined` stands for activities of types that the application does not know.
 */
const opened = new Set<string | undefined>()

/**
 * Opens an activity's page on the site, for what the application cannot do. When the user returns, the screens
 * that use `useSitePage` with the same component load again.
 */
export function openSitePage({ $qxSite: site }: Services, url: string, component?: string) {
  opened.add(component)
  return site.openInBrowserWithAutoLoginIfSameSite(url)
}

/**
 * When the user returns from an activity's page on the site, loads again what shows the activity, or is changed by
 * the work in it. Returns a function that opens such a page.
 */
export function useSitePage(component?: string) {
  const qx = useServices()
  const changes = [...(component ? [component] : []), 'grades', 'completion', 'timeline']
  useAttention(() => opened.has(component) && qx.$qxSite.noteChange(...changes))
  onUnmounted(() => opened.delete(component))

  return (url: string) => openSitePage(qx, url, component)
}
