/*
 * Wraps the callback-style file system of Chromium, and its counterpart in a phone's shell, in
 * promises. `openSandbox` and `openPhoneFolder` each deliver the root folder that a file backend
 * works on. The browser calls go through `promisify`, which also turns the known DOMExceptions
 * into `FileError`, so that callers need not know which platform failed.
 */
import { ExpectedError } from '@/kernel/log'
import { FileError } from '@/core/files/errors'

/**
 * Chromium's File System API (webkitRequestFileSystem). TypeScript's DOM types cover only the
 * read-only part for dropped files.
 */
export interface SandboxEntry extends FileSystemEntry {
  toURL(): string
  getMetadata(success: (metadata: SandboxMetadata) => void, failure: Failure): void
  remove(success: () => void, failure: Failure): void
  copyTo(folder: FileSystemEntry, name: string, success: () => void, failure: Failure): void
  moveTo(folder: FileSystemEntry, name: string, success: () => void, failure: Failure): void
}

export interface SandboxFolder extends FileSystemDirectoryEntry, SandboxEntry {
  removeRecursively(success: () => void, failure: Failure): void
}

export interface SandboxFile extends FileSystemFileEntry, SandboxEntry {
  createWriter(success: (writer: SandboxWriter) => void, failure: Failure): void
}

interface SandboxMetadata {
  size: number
  modificationTime: Date
}

/**
 * `write` returns before the data is stored. `onwriteend` is called after a failure as well as
 * after a success, so `error` must be looked at then.
 */
export interface SandboxWriter {
  error: DOMException | null
  onwriteend: (() => void) | null
  write(data: Blob): void
}

type Failure = (error: DOMException) => void

type ResolveAddress = (
  address: string,
  success: (entry: SandboxEntry) => void,
  failure: Failure,
) => void

interface SandboxGlobals {
  webkitRequestFileSystem?(
    kind: number,
    size: number,
    success: (fileSystem: { root: SandboxFolder }) => void,
    failure: Failure,
  ): void
  webkitResolveLocalFileSystemURL: ResolveAddress
  /** The same in a phone's native shell, where it also takes the phone's own paths. */
  resolveLocalFileSystemURL?: ResolveAddress
  /** URLs of the application's folders on a phone; iOS has only documents. */
  fileFolders?: { externalStorage?: string; documents: string }
  navigator: {
    webkitPersistentStorage?: {
      requestQuota(size: number, success: (granted: number) => void, failure: Failure): void
      queryUsageAndQuota(success: (usage: number, quota: number) => void, failure: Failure): void
    }
  }
}

/**
 * The cast checks nothing. Members marked optional in `SandboxGlobals` can be absent at run time
 * and need a test before use.
 */
const globals = window as unknown as SandboxGlobals

const persistent = 1

/** Promisifies a callback operation, and maps its DOMException to a `FileError` where there is one. */
export function promisify<T>(operation: (success: (value: T) => void, failure: Failure) => void) {
  // If `operation` throws at once instead of calling back, the promise rejects with that error as
  // it is, without the mapping.
  return new Promise<T>((resolve, reject) => {
    operation(resolve, (error) => reject(toFileError(error)))
  })
}

const codes: Record<string, number> = {
  NotFoundError: FileError.NOT_FOUND_ERR,
  TypeMismatchError: FileError.TYPE_MISMATCH_ERR,
}

function toFileError(error: DOMException): Error {
  // A name that is not in `codes`, such as QuotaExceededError, gives undefined, and the
  // DOMException is passed on unchanged.
  const code = codes[error.name]
  return code ? new FileError(code, error.message) : error
}

/** The root of the persistent sandboxed file system. */
export async function openSandbox(size: number): Promise<SandboxFolder> {
  const storage = globals.navigator.webkitPersistentStorage
  // Has to come before the requests below: the optional call of `webkitRequestFileSystem` would do
  // nothing if the function were absent, and its promise would never settle.
  if (!storage || !globals.webkitRequestFileSystem) {
    throw new ExpectedError('This browser has no place for files.')
  }
  // The browser may grant less than was asked for, so the file system is requested with the
  // granted size, not with `size`.
  const granted = await promisify<number>((success, failure) =>
    storage.requestQuota(size, success, failure),
  )
  const { root } = await promisify<{ root: SandboxFolder }>((success, failure) =>
    globals.webkitRequestFileSystem?.(persistent, granted, success, failure),
  )
  return root
}

/** The remaining quota in bytes. */
export function freeSpace(): Promise<number> {
  return promisify((success, failure) => {
    const { webkitPersistentStorage: storage } = globals.navigator
    // With a quota of 500 bytes and 120 in use, this gives 380.
    storage?.queryUsageAndQuota((usage, quota) => success(quota - usage), failure)
  })
}

export async function openPhoneFolder(): Promise<SandboxFolder> {
  const { externalStorage, documents } = globals.fileFolders ?? {}
  // Shared storage is preferred where the phone has it. On iOS `externalStorage` is undefined, so
  // `documents` is taken.
  const address = externalStorage ?? documents
  if (!address) throw new ExpectedError('This phone names no folder for files.')
  // The address is trusted to name a folder; the cast does not test it.
  return (await resolveAddress(address)) as SandboxFolder
}

export function resolveAddress(address: string): Promise<SandboxEntry> {
  return promisify((success, failure) => {
    const resolve = globals.resolveLocalFileSystemURL ?? globals.webkitResolveLocalFileSystemURL
    // Called on the window object, because a browser function that has been taken off its object
    // may refuse to run without it.
    resolve.call(globals, address, success, failure)
  })
}
