import { useServices } from '@/kernel/vue'
import { useAttention } from '@/core/ui/attention'

/**
 * Opens an activity's page on the site, for what the application cannot do. What shows the activity, or is changed
 * by the work in it, loads again when the user returns.
 */
export function useSitePage(component?: string) {
  const { $qxSite: site } = useServices()
  const changes = [...(component ? [component] : []), 'grades', 'completion', 'timeline']
  let isOpened = false
  useAttention(() => isOpened && site.noteChange(...changes))

  return (url: string) => {
    isOpened = true
    return site.openInBrowserWithAutoLoginIfSameSite(url)
  }
}
