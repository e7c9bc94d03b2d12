import { linkOutline } from 'ionicons/icons'
import { ignore } from '@/kernel/log'
import type { RowContext } from '@/core/components/course/activity/row'
import type { ModuleRow } from '@/core/components/course/types'

/** Adds a button that opens the address, once it is known that there is one. */
export function extendRow(row: ModuleRow, { qx, module, courseId }: RowContext) {
  function addButton() {
    if (!module.contents?.[0]?.fileurl) return
    const action = () => qx.$qxaModUrl.access(module, courseId)
    row.buttons = [{ icon: linkOutline, label: 'qx.core.openinbrowser', action }]
  }

  row.spinner = true
  void qx.$qxCourse
    .loadListedContents(module, courseId)
    .then(addButton, ignore('read the address'))
    .finally(() => (row.spinner = false))
}
