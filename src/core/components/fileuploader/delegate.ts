import type { HandlerSource } from '@/kernel/resolve'
import type { FileEntry } from '@/core/files/entries'
import { HandlerRegistry, type Handler } from '@/core/sites/handler-registry'
import type { UploadedFile } from '@/core/sites/types'

/** The site's answer when uploading, else the copy in the temporary folder. */
export type PickResult = UploadedFile | FileEntry

export type PickAnswer =
  /** The picker has done the whole job. */
  | { uploaded: true; result: PickResult }
  /** The picker has only chosen a file; with `delete` it is removed after the copy or upload. */
  | { uploaded: false; fileEntry?: FileEntry; path?: string; delete?: boolean }

export type PickParams = [
  /** Bytes; -1 for no limit. */
  maxSize: number,
  upload: boolean,
  allowOffline: boolean,
  /** The accepted types that this picker supports; absent when any type will do. */
  mimetypes?: string[],
]

export interface PickerData {
  /** The name of the picker. Callers can restrict the sheet to pickers of certain names. */
  name: string
  /** A language key. */
  title: string
  class: string
  icon?: string
  /** Runs on a tap. A rejection with a message is shown; one without means the user cancelled. */
  action?(...params: PickParams): Promise<PickAnswer>
  /** Runs once the sheet is open, for a picker that adds a control of its own to its button. */
  afterRender?(...params: PickParams): void
}

export interface FilePickerHandler extends Handler {
  /** Which of the accepted types the picker can supply. */
  getSupportedMimeTypes?(mimetypes: string[]): string[]
  getData(): PickerData
}

export interface PickerButton extends PickerData {
  priority: number
  mimetypes?: string[]
}

/** The sources of files that the picker sheet offers. */
export class FileUploaderDelegate extends HandlerRegistry<FilePickerHandler> {
  protected override readonly kind = 'file picker'
  protected override readonly clearsAtLogout = true

  /** A higher priority is listed first. Returns false when the name is taken. */
  registerHandler(addon: string, handler: HandlerSource<FilePickerHandler>, priority: number) {
    return this.register(addon, handler, priority)
  }

  /** The enabled pickers by priority; with a list of types, only those that support one of them. */
  getHandlers(accepted?: string[]): PickerButton[] {
    return this.entries.flatMap(({ handler, priority }) => {
      if (!accepted) return { ...handler.getData(), priority }
      const mimetypes = handler.getSupportedMimeTypes?.(accepted) ?? []
      return mimetypes.length ? { ...handler.getData(), priority, mimetypes } : []
    })
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxFileUploaderDelegate: FileUploaderDelegate
  }
}
