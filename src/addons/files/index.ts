/*
 * Registers the files add-on with its services, two screens and one side menu entry. The menu
 * handler is given as a string that names a service and its member, so renaming `sideMenuNav` or
 * its service key means changing that string too.
 */
import type { Module } from '@/kernel/module'
import { Files } from './files'
import { FilesHandlers } from './handlers'
import { FilesHelper } from './helper'

const qxaFilesPriority = 200

/** The user's private files and the site's files. */
export const files: Module = {
  name: 'qx.addons.files',
  services: { $qxaFiles: Files, $qxaFilesHandlers: FilesHandlers, $qxaFilesHelper: FilesHelper },
  configure(qx) {
    qx.$qxNavigation.states.add(
      {
        name: 'site.files',
        path: '/files',
        openedBy: 'texts',
        screen: () => import('./screens/index.vue'),
      },
      {
        name: 'site.files-list',
        path: '/list',
        params: { root: null, path: null, title: null },
        screen: () => import('./screens/list.vue'),
      },
    )
    const entry = '$qxaFilesHandlers.sideMenuNav'
    qx.$qxSideMenuDelegate.registerNavHandler('qxaFiles', entry, qxaFilesPriority)
  },
}
