import extensionTable from './mimetypes.json'
import mimetypeTable from './mimetoext.json'

interface FileType {
  /** MIME type. */
  type: string
  icon?: string
  groups?: string[]
  /** The description key to use when the MIME type has none of its own. */
  string?: string
}

export interface GroupInfo {
  mimetypes: string[]
  extensions: string[]
}

const types = new Map<string, FileType>(Object.entries(extensionTable))
const extensionsByMimetype = new Map<string, string[]>(Object.entries(mimetypeTable))

/** MIME types that only force a download and say nothing about the file. */
const forcedDownloads = ['application/x-forcedownload', 'application/forcedownload']

/** Top-level MIME types that have an icon of the same name. */
const generalIcons = ['video', 'text', 'image', 'document', 'audio']

/** Strips a query string, the file pool's hash suffix and a leading dot from an extension. */
export function cleanExtension<T>(extension: T): T | string {
  if (typeof extension !== 'string') return extension
  return extension
    .replace(/\?[^]*$/, '')
    .replace(/_[^]{32}$/, '')
    .replace(/^\./, '')
}

function typeOf(extension: string | undefined): FileType | undefined {
  return extension ? types.get(cleanExtension(extension)) : undefined
}

function withoutParameters(mimetype: string | undefined): string {
  return (mimetype ?? '').split(';')[0]
}

export function getMimeType(extension: string | undefined): string | undefined {
  return typeOf(extension)?.type
}

/** The kind of file that an extension stands for, such as "image". */
export function getExtensionType(extension: string | undefined): string | undefined {
  return typeOf(extension)?.string
}

export function getMimetypeType(mimetype: string | undefined): string | undefined {
  return getExtensions(mimetype).map(getExtensionType).find(Boolean)
}

/** The extension of a file name, when it is a known one. */
export function getFileExtension(filename: string): string | undefined {
  const end = filename.lastIndexOf('.')
  const extension = cleanExtension(filename.slice(end + 1).toLowerCase())
  return end >= 0 && types.has(extension) ? extension : undefined
}

/** The extension that an address ends with, when it is a known one. */
export function guessExtensionFromUrl(url: string): string | undefined {
  const end = url.lastIndexOf('.')
  const extension = url
    .slice(end + 1)
    .toLowerCase()
    .split('?')[0]
  return end >= 0 && types.has(extension) ? extension : undefined
}

/** The extension for a MIME type; the address decides between several. */
export function getExtension(mimetype: string | undefined, url?: string): string | undefined {
  if (forcedDownloads.includes(withoutParameters(mimetype))) return guessExtensionFromUrl(url ?? '')
  const extensions = getExtensions(mimetype)
  const guessed = guessExtensionFromUrl(url ?? '')
  return guessed && extensions.includes(guessed) ? guessed : extensions[0]
}

export function getExtensions(mimetype: string | undefined): string[] {
  return extensionsByMimetype.get(withoutParameters(mimetype)) ?? []
}

/** The path without its extension, if that is a known one (case-sensitive). */
export function removeExtension(path: string): string {
  const end = path.lastIndexOf('.')
  return end >= 0 && getMimeType(path.slice(end + 1)) ? path.slice(0, end) : path
}

export function getFileIcon(filename: string): string {
  const type = typeOf(getFileExtension(filename))
  const general = type?.type.split('/')[0]
  const icon = type?.icon ?? generalIcons.find((name) => name === general) ?? 'unknown'
  return iconAddress(icon)
}

export function getFolderIcon(): string {
  return iconAddress('folder')
}

function iconAddress(icon: string): string {
  return `img/files/${icon}-64.png`
}

export function isExtensionInGroup(extension: string | undefined, groups: string[]): boolean {
  return !!typeOf(extension)?.groups?.some((group) => groups.includes(group))
}

/** Whether a page can show such a file inside it. */
export function canBeEmbedded(extension: string | undefined): boolean {
  return isExtensionInGroup(extension, ['web_image', 'web_video', 'web_audio'])
}

export function getGroupMimeInfo(group: string): GroupInfo
export function getGroupMimeInfo(group: string, field: keyof GroupInfo): string[]
export function getGroupMimeInfo(group: string, field?: keyof GroupInfo): GroupInfo | string[] {
  const members = [...types].filter(([, { groups }]) => groups?.includes(group))
  const info = {
    mimetypes: [...new Set(members.map(([, { type }]) => type))],
    extensions: members.map(([extension]) => extension),
  }
  return field ? info[field] : info
}
