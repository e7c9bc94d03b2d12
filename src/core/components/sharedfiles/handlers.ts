/*
 * Offers the shared files as a source in the file picker. Whether the entry appears is decided by
 * `SharedFiles`, and choosing it hands over to the dialog of `SharedFilesHelper`.
 */
import { folderOutline } from 'ionicons/icons'
import type { Services } from '@/kernel/services'
import type { FilePickerHandler } from '@/core/components/fileuploader/delegate'

export class SharedFilesHandlers {
  constructor(private readonly qx: Services) {}

  filePicker(): FilePickerHandler {
    return {
      isEnabled: () => this.qx.$qxSharedFiles.areOffered(),
      getSupportedMimeTypes: (types) => types,
      getData: () => ({
        name: 'sharedfiles',
        title: 'qx.sharedfiles.sharedfiles',
        class: 'qx-sharedfiles-filepicker-handler',
        icon: folderOutline,
        // Only the types are passed on: the dialog resolves with a path and `uploaded: false`,
        // leaving any upload to the caller.
        action: (_maxSize, _upload, _allowOffline, mimetypes) =>
          this.qx.$qxSharedFilesHelper.pickSharedFile(mimetypes),
      }),
    }
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxSharedFilesHandlers: SharedFilesHandlers
  }
}
