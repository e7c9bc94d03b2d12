import { useServices } from '@/kernel/vue'
import { useAttention } from '@/core/ui/attention'

/** Opens a page of the site for what the application cannot do. The screens load again when its user returns. */
export function useSitePage() {
  const { $qxaModAssign: assigns, $qxSite: site } = useServices()
  let isOpened = false
  useAttention(() => isOpened && site.noteChange(...assigns.changes))

  return (url: string) => {
    isOpened = true
    return site.openInBrowserWithAutoLoginIfSameSite(url)
  }
}
