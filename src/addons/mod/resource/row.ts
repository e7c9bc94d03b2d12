import { documentOutline } from 'ionicons/icons'
import { reactive, watchEffect } from 'vue'
import type { RowContext } from '@/core/components/course/activity/row'
import type { ModuleRow, RowButton } from '@/core/components/course/types'
import { qxCoreDownloaded } from '@/core/constants'
import { getFileIcon } from '@/core/files/mime'
import { isHtmlFile } from './display'

/** Adds the icon of the file's type, and a button that opens the downloaded file. */
export function extendRow(row: ModuleRow, { qx, module, courseId, download }: RowContext) {
  const open = reactive<RowButton>({
    icon: documentOutline,
    label: 'qxa.mod_resource.openthefile',
    action: () => qx.$qxaModResourceHelper.openFile(module, courseId),
  })
  row.buttons?.push(open)

  // The contents are not reactive, but they are loaded by the time the spinner stops.
  watchEffect(() => {
    const isReady = !download?.isBusy && download?.status === qxCoreDownloaded
    open.hidden = !isReady || qx.$qxaModResource.isDisplayedInIframe(module)
    const [main, ...others] = module.contents ?? []
    if (main && !(others.length && isHtmlFile(main.filename))) row.icon = getFileIcon(main.filename)
  })
}
