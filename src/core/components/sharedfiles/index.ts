/*
 * Wires shared files into the application. `configure` registers the store for inbox marks, the
 * screens and the file picker entry; `run` then keeps that entry up to date and, on iOS, starts
 * looking for received files.
 */
import { isPlatform } from '@ionic/vue'
import type { Module } from '@/kernel/module'
import { SharedFilesHandlers } from './handlers'
import { chooseSiteScreen, SharedFilesHelper } from './helper'
import { qxSharedFilesEventFileShared, qxSharedFilesStore, SharedFiles } from './sharedfiles'

const qxSharedFilesPickerPriority = 1000

/** Files that other apps hand over with "Open in" on iOS, and those of work that was given up. */
export const sharedFiles: Module = {
  name: 'qx.core.sharedfiles',
  services: {
    $qxSharedFiles: SharedFiles,
    $qxSharedFilesHandlers: SharedFilesHandlers,
    $qxSharedFilesHelper: SharedFilesHelper,
  },
  configure(qx) {
    qx.$qxApp.registerStore({ name: qxSharedFilesStore, keyPath: 'id' })
    // The same screen exists in both areas, because `goToChooseSite` picks `site` or `qx_login` by
    // where the user is when a file arrives.
    qx.$qxNavigation.states.add(
      ...['site', 'qx_login'].map((area) => ({
        name: `${area}.${chooseSiteScreen}`,
        path: `/${chooseSiteScreen}`,
        params: { filepath: null },
        screen: () => import('./screens/choose-site.vue'),
      })),
      {
        name: 'site.sharedfiles-list',
        path: '/sharedfiles-list',
        params: { path: null, manage: false, pick: false, siteid: null },
        screen: () => import('./screens/list.vue'),
      },
    )
    qx.$qxFileUploaderDelegate.registerHandler(
      'qxSharedFiles',
      '$qxSharedFilesHandlers.filePicker',
      qxSharedFilesPickerPriority,
    )
  },
  run(qx) {
    // A first stored file can make the picker entry available, so the handlers are asked again
    // after each one.
    const update = () => void qx.$qxFileUploaderDelegate.updateHandlers()
    qx.$qxEvents.on(qxSharedFilesEventFileShared, update)
    if (!isPlatform('ios')) return
    const search = () => void qx.$qxSharedFilesHelper.searchIOSNewSharedFiles()
    // Files can arrive while the application is in the background, hence a search at each resume
    // besides the one at the start. Overlapping searches are turned away by the helper.
    document.addEventListener('resume', search)
    search()
  },
}
