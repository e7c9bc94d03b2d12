import { allPromises } from '@/core/util/promises'
import type { MigrationStep } from './update-manager'

/** Each step checks for work before it loads its code, so that a new installation loads none. */
export const coreSteps: MigrationStep[] = [
  {
    version: 391,
    async app(qx, siteIds) {
      if (!localStorage.getItem('sites')) return
      const { importSites } = await import('./first-generation')
      await importSites(qx, siteIds)
    },
  },
  {
    version: 391,
    async app(qx, siteIds) {
      // Without a stored account, all files are from the first generation of the application, and useless.
      // With one, the folder holds that account's downloads and unsent attachments.
      if (!qx.$qxApp.isDevice() || siteIds.length) return
      const { clearAppFolder } = await import('./phones')
      await clearAppFolder(qx)
    },
  },
  {
    version: 2003,
    async app(qx) {
      if (!qx.$qxApp.isDevice()) return
      const { cancelAndroidNotifications } = await import('./phones')
      await cancelAndroidNotifications(qx)
    },
  },
  {
    version: 2013,
    async app({ $qxFilepool: pool }, siteIds) {
      await allPromises([
        pool.treatExtensionInQueue(),
        ...siteIds.map((siteId) => pool.fillMissingExtensionInFiles(siteId)),
      ])
    },
  },
  { version: 2017, site: () => import('./site-config'), othersInBackground: true },
]
