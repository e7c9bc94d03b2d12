/*
 * Supplies the side menu entry for the files screen. `getController` returns a function that fills
 * the delegate's own entry in place, and availability is asked of `$qxaFiles` whenever `isEnabled`
 * runs.
 */
import { folderOutline } from 'ionicons/icons'
import type { Services } from '@/kernel/services'
import type { SideMenuHandler } from '@/core/components/sidemenu/delegate'

export class FilesHandlers {
  constructor(private readonly qx: Services) {}

  readonly sideMenuNav: SideMenuHandler = {
    isEnabled: () => this.qx.$qxaFiles.isPluginEnabled(),
    getController: () => (entry) => {
      Object.assign(entry, {
        icon: folderOutline,
        title: 'qxa.files.files',
        state: 'site.files',
        class: 'qxa-files-handler',
      })
    },
  }
}
