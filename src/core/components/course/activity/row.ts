/*
 * Builds the function that fills in a module's row on the course page. Title, icon and class are
 * set once, while spinner and buttons follow the reactive download state from `useModuleDownload`.
 * A tap on a button runs that download's `start`, whose status changes flow back into the row.
 */
import { cloudDownloadOutline, refreshOutline } from 'ionicons/icons'
import { reactive, watchEffect } from 'vue'
import type { Services } from '@/kernel/services'
import { qxCoreDownloading, qxCoreNotDownloaded, qxCoreOutdated } from '@/core/constants'
import type { CourseModule, ModuleRow, RowButton, RowInitialiser } from '../types'
import { useModuleDownload, type DownloadOptions, type ModuleDownload } from './download'
import { componentOf, stateOf } from './names'

export interface RowContext {
  qx: Services
  module: CourseModule
  courseId: number
  sectionId?: number
  /** Absent for an activity without a prefetch handler. */
  download?: ModuleDownload
}

export interface RowOptions extends DownloadOptions {
  /** Changes the finished row. Watchers that it starts end with the row. */
  extend?(row: ModuleRow, context: RowContext): void
}

/** An activity's row in its course: name, icon, tap, and the buttons that its download calls for. */
export function activityRow(
  context: RowContext,
  options: RowOptions & { isDownloadable: boolean },
): RowInitialiser {
  const { qx, module, courseId } = context
  const state = stateOf(module.modname)
  return (row) => {
    row.title = module.name
    row.icon = qx.$qxCourse.getModuleIconSrc(module.modname)
    row.class = `qxa-mod_${module.modname}-handler`
    // An activity that registers no `index` screen gets no action here; `extend` can still add
    // one.
    if (qx.$qxNavigation.states.get(state)) {
      row.action = () => qx.$qxNavigation.go(state, { module, courseid: courseId })
    }
    const download = options.isDownloadable
      ? useModuleDownload(qx, module, courseId, options)
      : undefined
    const owner = [qx.$qxSite.getId() ?? '', componentOf(module.modname), module.id] as const
    if (download) addDownloadButtons(row, download, () => qx.$qxFilepool.hurryDownload(...owner))
    // Runs last, so it can replace anything set above, including the buttons.
    options.extend?.(row, { ...context, download })
  }
}

function addDownloadButtons(row: ModuleRow, download: ModuleDownload, hurry: () => () => void) {
  const action = async () => {
    // Begins before `start` and ends after it resolves, so it also spans the question about the
    // size.
    const endHurry = hurry()
    await download.start()
    endHurry()
  }
  const button = (icon: string, label: string) => reactive<RowButton>({ icon, label, action })
  const first = button(cloudDownloadOutline, 'qx.core.download')
  const again = button(refreshOutline, 'qx.core.refresh')
  row.buttons = [first, again]
  // At most one button shows. An outdated module at rest shows only `again`; a background download
  // has `isBusy` false but status `qxCoreDownloading`, so the spinner shows and both buttons hide.
  watchEffect(() => {
    const { isBusy, status } = download
    row.spinner = isBusy || status === qxCoreDownloading
    first.hidden = isBusy || status !== qxCoreNotDownloaded
    again.hidden = isBusy || status !== qxCoreOutdated
  })
}
