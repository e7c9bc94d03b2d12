/*
 * Declares the module's services and connects the built-in pickers to the sheet. `configure`
 * registers them by name and priority, and `run` then keeps the offered list in step with the
 * devices that are plugged in.
 */
import type { Module } from '@/kernel/module'
import { FileUploaderDelegate } from './delegate'
import {
  FileUploaderHandlers,
  qxFileUploaderAlbumPriority,
  qxFileUploaderAudioPriority,
  qxFileUploaderCameraPriority,
  qxFileUploaderFilePriority,
  qxFileUploaderVideoPriority,
} from './handlers'
import { FileUploaderHelper } from './helper'
import { FileUploader } from './uploader'

/**
 * `as const` keeps the method names literal, so that indexing the handlers with `member` below is
 * type-checked.
 */
const pickers = [
  ['qxFileUploaderAlbum', 'albumFilePicker', qxFileUploaderAlbumPriority],
  ['qxFileUploaderCamera', 'cameraFilePicker', qxFileUploaderCameraPriority],
  ['qxFileUploaderAudio', 'audioFilePicker', qxFileUploaderAudioPriority],
  ['qxFileUploaderVideo', 'videoFilePicker', qxFileUploaderVideoPriority],
  ['qxFileUploaderFile', 'filePicker', qxFileUploaderFilePriority],
] as const

/** Picking or recording files, and uploading them to a site. */
export const fileUploader: Module = {
  name: 'qx.core.fileuploader',
  services: {
    $qxFileUploader: FileUploader,
    $qxFileUploaderDelegate: FileUploaderDelegate,
    $qxFileUploaderHandlers: FileUploaderHandlers,
    $qxFileUploaderHelper: FileUploaderHelper,
  },
  configure(qx) {
    for (const [name, member, priority] of pickers) {
      // A function rather than a handler, so the handlers service is not needed until the registry
      // resolves the picker.
      const picker = () => qx.$qxFileUploaderHandlers[member]()
      qx.$qxFileUploaderDelegate.registerHandler(name, picker, priority)
    }
  },
  run(qx) {
    // Other pickers can be offered when a camera or microphone is plugged in or removed.
    const update = () => void qx.$qxFileUploaderDelegate.updateHandlers()
    // Browsers leave `mediaDevices` undefined on pages without a secure context.
    navigator.mediaDevices?.addEventListener('devicechange', update)
  },
}
