/*
 * Gives a tool's row its launch button at once and its icon later. `extendRow` does not wait for
 * `findIcon`, which looks up the tool and tries to keep a copy of its icon on the device. A failed
 * lookup is logged and leaves the row's icon as it was.
 */
import { linkOutline } from 'ionicons/icons'
import { ignore } from '@/kernel/log'
import type { RowContext } from '@/core/components/course/activity/row'
import type { ModuleRow } from '@/core/components/course/types'

/** Adds the launch button, and the tool's own icon if it has one. */
export function extendRow(row: ModuleRow, context: RowContext) {
  const { qx, module, courseId } = context
  const action = () => qx.$qxaModLti.launchModule(module, courseId)
  row.buttons = [{ icon: linkOutline, label: 'qxa.mod_lti.launchactivity', action }]
  findIcon(context).then((icon) => (row.icon = icon ?? row.icon), ignore('read the icon of a tool'))
}

async function findIcon({ qx, module, courseId }: RowContext): Promise<string | undefined> {
  const { $qxaModLti: tools, $qxApp: app, $qxFilepool: pool } = qx
  const site = await qx.$qxSitesManager.getSite()
  const { secureicon, icon } = await tools.getLti(courseId, module.id)
  const url = secureicon || icon
  if (!url) return undefined
  try {
    return await pool.downloadUrl(site.getId(), url, false, tools.component, module.id)
  } catch (failure) {
    ignore('download the icon of a tool')(failure)
    // Without a copy, the site's address helps only while online; offline, `undefined` keeps the
    // icon that the row already has.
    return app.isOnline() ? url : undefined
  }
}
