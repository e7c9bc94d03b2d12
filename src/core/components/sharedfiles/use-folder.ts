import { onUnmounted, shallowRef, watch } from 'vue'
import { isPlatform } from '@ionic/vue'
import { useServices } from '@/kernel/vue'
import { useScreenData } from '@/core/ui/page/screen-data'
import { qxSharedFilesEventFileShared } from './sharedfiles'

/** The entries of a site's shared folder. Follows changes of `siteId` and `path`, and new files. */
export function useSharedFolder(start: { siteId?: string; path?: string; mimetypes?: string[] }) {
  const { $qxEvents: events, $qxSharedFiles: shared, $qxSite: site } = useServices()
  const siteId = shallowRef(start.siteId ?? site.getId())
  const path = shallowRef(start.path ?? '')
  const screen = useScreenData(() =>
    shared.getSiteSharedFiles(siteId.value, path.value, start.mimetypes),
  )

  watch([siteId, path], () => screen.reload())
  const observer = events.on(qxSharedFilesEventFileShared, ({ siteid }) => {
    if (siteid === siteId.value) void screen.load()
  })
  onUnmounted(() => observer.off())

  // Only on iOS, whose devices are personal: on a shared computer, users must not see each other's files.
  return { ...screen, siteId, path, canChangeSite: isPlatform('ios') }
}
