import { FileError } from '@/core/files/errors'

/**
 * The browser's own sandboxed file system. Chromium has it in full, but the language's types know only
 * the part that dropped files need.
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
  /** The same of a phone's shell, which reaches the phone's own folders. */
  resolveLocalFileSystemURL?: ResolveAddress
  /** Addresses of the folders that a phone has for the application; iOS has only documents. */
  fileFolders?: { externalStorage?: string; documents: string }
  navigator: {
    webkitPersistentStorage?: {
      requestQuota(size: number, success: (granted: number) => void, failure: Failure): void
      queryUsageAndQuota(success: (usage: number, quota: number) => void, failure: Failure): void
    }
  }
}

const globals = window as unknown as SandboxGlobals

const persistent = 1

/** Has one operation done; its failure is a `FileError` where callers tell failures apart. */
export function ask<T>(operation: (success: (value: T) => void, failure: Failure) => void) {
  return new Promise<T>((resolve, reject) => {
    operation(resolve, (error) => reject(toFileError(error)))
  })
}

const codes: Record<string, number> = {
  NotFoundError: FileError.NOT_FOUND_ERR,
  TypeMismatchError: FileError.TYPE_MISMATCH_ERR,
}

function toFileError(error: DOMException): Error {
  const code = codes[error.name]
  return code ? new FileError(code, error.message) : error
}

/** The root of the area that the browser keeps until the user clears it. */
export async function openSandbox(size: number): Promise<SandboxFolder> {
  const storage = globals.navigator.webkitPersistentStorage
  if (!storage || !globals.webkitRequestFileSystem) {
    throw new Error('This browser has no place for files.')
  }
  // Otherwise the browser may throw everything away when the disk is full.
  void navigator.storage?.persist()
  const granted = await ask<number>((success, failure) =>
    storage.requestQuota(size, success, failure),
  )
  const { root } = await ask<{ root: SandboxFolder }>((success, failure) =>
    globals.webkitRequestFileSystem?.(persistent, granted, success, failure),
  )
  return root
}

/** Bytes that the browser would still store. */
export function freeSpace(): Promise<number> {
  return ask((success, failure) => {
    const { webkitPersistentStorage: storage } = globals.navigator
    storage?.queryUsageAndQuota((usage, quota) => success(quota - usage), failure)
  })
}

export async function openPhoneFolder(): Promise<SandboxFolder> {
  const { externalStorage, documents } = globals.fileFolders ?? {}
  const address = externalStorage ?? documents
  if (!address) throw new Error('This phone names no folder for files.')
  return (await resolveAddress(address)) as SandboxFolder
}

export function resolveAddress(address: string): Promise<SandboxEntry> {
  return ask((success, failure) => {
    const resolve = globals.resolveLocalFileSystemURL ?? globals.webkitResolveLocalFileSystemURL
    resolve.call(globals, address, success, failure)
  })
}
