/*
 * Builds the app's own file sources as handlers that the picker sheet can list. A handler says
 * whether it works on this platform and which accepted types it can supply, and its data describes
 * the button. A tap on album, camera, audio or video passes the limits to `$qxFileUploaderHelper`,
 * while the file picker opens the system's chooser and checks the type before it does the same.
 * `button` reports the outcome as finished work, so the sheet has nothing left to copy or upload.
 */
import { isPlatform } from '@ionic/vue'
import {
  cameraOutline,
  folderOutline,
  imagesOutline,
  micOutline,
  videocamOutline,
} from 'ionicons/icons'
import type { Services } from '@/kernel/services'
import type { FilePickerHandler, PickerData, PickParams, PickResult } from './delegate'
import { chooseFile } from './file-chooser'

export const qxFileUploaderAlbumPriority = 2000
export const qxFileUploaderCameraPriority = 1800
export const qxFileUploaderAudioPriority = 1600
export const qxFileUploaderVideoPriority = 1400
export const qxFileUploaderFilePriority = 1200

/**
 * In a browser a recorder needs one device of each kind in `inputs`, so video also needs a
 * microphone. On iOS only `iosType` is offered.
 */
const recorders = {
  audio: { icon: micOutline, inputs: ['audioinput'], iosType: 'audio/wav' },
  video: {
    icon: videocamOutline,
    inputs: ['audioinput', 'videoinput'],
    iosType: 'video/quicktime',
  },
} as const

/** The built-in file pickers. */
export class FileUploaderHandlers {
  constructor(private readonly qx: Services) {}

  albumFilePicker(): FilePickerHandler {
    return {
      isEnabled: () => this.qx.$qxApp.isDevice(),
      getSupportedMimeTypes: (types) => types.filter((type) => /^(image|video)\//.test(type)),
      // The title must follow the spread, because it replaces the `qx.fileuploader.album` that
      // `button` derives from the name.
      getData: () => ({
        ...button('album', imagesOutline, (maxSize, upload, _, types) =>
          this.qx.$qxFileUploaderHelper.uploadImage(true, maxSize, upload, types),
        ),
        title: 'qx.fileuploader.photoalbums',
      }),
    }
  }

  cameraFilePicker(): FilePickerHandler {
    return {
      isEnabled: () => this.qx.$qxApp.isDevice() || this.#hasInputs(['videoinput']),
      getSupportedMimeTypes: (types) => types.filter((type) => /^image\/(jpeg|png)$/.test(type)),
      getData: () =>
        button('camera', cameraOutline, (maxSize, upload, _, types) =>
          this.qx.$qxFileUploaderHelper.uploadImage(false, maxSize, upload, types),
        ),
    }
  }

  audioFilePicker(): FilePickerHandler {
    return this.#recorder('audio')
  }

  videoFilePicker(): FilePickerHandler {
    return this.#recorder('video')
  }

  filePicker(): FilePickerHandler {
    return {
      isEnabled: () => isPlatform('android') || !this.qx.$qxApp.isDevice(),
      getSupportedMimeTypes: (types) => types,
      getData: () =>
        button('file', folderOutline, async (maxSize, upload, allowOffline, types) => {
          const { $qxFileUploaderHelper: helper } = this.qx
          // Nothing may be awaited before this, because browsers open a chooser only in response
          // to a click.
          const file = await chooseFile(types)
          // The chooser's filter is only a hint, and Android gets none when there are several
          // types, so the chosen file is checked again.
          const invalid = helper.isInvalidMimetype(types, file.name, file.type)
          if (invalid) return Promise.reject(invalid)
          return helper.uploadFileObject(file, maxSize, upload, allowOffline)
        }),
    }
  }

  #recorder(kind: keyof typeof recorders): FilePickerHandler {
    const { $qxApp: app } = this.qx
    const { icon, inputs, iosType } = recorders[kind]
    // A phone other than an iPhone or iPad is taken to record any type of this kind. A browser is
    // asked per type, and `canRecordMedia` is tested before `MediaRecorder` is touched.
    const canRecord = (type: string) => {
      if (app.isDevice()) return !isPlatform('ios') || type === iosType
      return app.canRecordMedia() && MediaRecorder.isTypeSupported(type)
    }
    return {
      isEnabled: () => app.isDevice() || (app.canRecordMedia() && this.#hasInputs(inputs)),
      getSupportedMimeTypes: (types) =>
        types.filter((type) => type.startsWith(`${kind}/`) && canRecord(type)),
      getData: () =>
        button(kind, icon, (maxSize, upload, _, types) =>
          this.qx.$qxFileUploaderHelper.uploadAudioOrVideo(
            kind === 'audio',
            maxSize,
            upload,
            types,
          ),
        ),
    }
  }

  /** Browsers list the kinds of device that exist even before the user has granted access. */
  async #hasInputs(kinds: readonly MediaDeviceKind[]): Promise<boolean> {
    if (!this.qx.$qxApp.canGetUserMedia()) return false
    const devices = await navigator.mediaDevices.enumerateDevices()
    // With a microphone alone, audio passes and video fails.
    return kinds.every((kind) => devices.some((device) => device.kind === kind))
  }
}

function button(
  name: string,
  icon: string,
  pick: (...params: PickParams) => Promise<PickResult>,
): PickerData {
  return {
    name,
    icon,
    title: `qx.fileuploader.${name}`,
    class: `qx-fileuploader-${name}-handler`,
    // This holds without an upload too: `result` is then the temporary copy.
    action: async (...params) => ({ uploaded: true, result: await pick(...params) }),
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxFileUploaderHandlers: FileUploaderHandlers
  }
}
