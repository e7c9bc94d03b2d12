import { md5 } from 'js-md5'
import { guessExtensionFromUrl, removeExtension } from '@/core/files/mime'
import { getLastFileWithoutParams } from '@/core/text/addresses'
import { safeDecodeURIComponent } from '@/core/util/decoding'
import { decodeHTML } from '@/core/text/markup'
import type { ComponentId, ContentFile, FileEventName } from './types'

/** The revision number in a file URL. In a database activity that number identifies the entry. */
const revisionPattern = /(?<!\/mod_data)\/content\/(\d+)\//

/** A run of the query parameters that authenticate a download. */
const accessParams = /([?&])(?:(?:token|offline)=[^&]*(?:&|$))+/g
/** Like `accessParams`, plus `forcedownload`, which does not change the content. */
const volatileParams = /([?&])(?:(?:token|offline|forcedownload)=[^&]*(?:&|$))+/g

/** How much of the file name goes into the id, to make it recognisable on disk. */
const readableLength = 40

/** Normalises an id, because "12", "12abc" and 12 are different IndexedDB keys. */
export function fixComponentId(componentId: ComponentId | null | undefined): ComponentId {
  const number = parseInt(String(componentId), 10)
  return Number.isNaN(number) ? (componentId ?? -1) : number
}

export function getPackageId(component: string, componentId?: ComponentId): string {
  return md5(`${component}#${fixComponentId(componentId)}`)
}

/** 0 when the address carries none. */
export function getRevisionFromUrl(url: string): number {
  return Number(url.match(revisionPattern)?.[1] ?? 0)
}

export function getRevisionFromFileList(files: ContentFile[]): number {
  return Math.max(0, ...files.map(addressOf).map(getRevisionFromUrl))
}

export function getTimemodifiedFromFileList(files: ContentFile[]): number {
  return Math.max(0, ...files.map(({ timemodified }) => timemodified || 0))
}

/** Sites name the field `url` or `fileurl`. */
export function addressOf({ url, fileurl }: ContentFile): string {
  return url || fileurl || ''
}

/** The URL to store; the current token is added at download time. */
export function withoutToken(url: string): string {
  return removeParams(url, accessParams)
}

/** An id that ignores revision, encoding and token. Safe as a file name. */
export function getFileId(url: string): string {
  const decoded = decodeHTML(safeDecodeURIComponent(toStableUrl(url)))
  const text = isTokenFile(decoded) ? removeParams(decoded, volatileParams) : decoded
  return `${guessFilename(text)}_${md5(`url:${text}`)}`
}

/** The legacy file id, which still names the folders of unpacked packages. */
export function getOldFileId(url: string): string {
  const address = toStableUrl(url)
  if (!isTokenFile(address)) return md5(`url:${address}`)
  const text = removeParams(address, volatileParams)
  const extension = guessExtensionFromUrl(text)
  const ending = extension && extension !== 'php' ? `.${extension}` : ''
  return md5(`url:${text}`) + ending
}

/**
 * Identifies a download by URL and path. It ignores the revision, as two would write the same file.
 */
export function getFileDownloadId(url: string, path: string): string {
  return md5(`${toStableUrl(url)}###${path}`)
}

export function getFileEventName(siteId: string, fileId: string): FileEventName {
  return `qxFilepoolFile:${siteId}:${fileId}`
}

/** The URL without the parts that change: the revision, and http versus https. */
function toStableUrl(url: string): string {
  return url.replace(revisionPattern, '/content/0/').replace(/^http:/i, 'https:')
}

function isTokenFile(url: string): boolean {
  return url.includes('/webservice/pluginfile')
}

function removeParams(url: string, params: RegExp): string {
  return url.replace(params, (found, lead) => (found.endsWith('&') ? lead : ''))
}

function guessFilename(url: string): string {
  const name = removeExtension(getLastFileWithoutParams(url.split('?')[0]))
  const clean = name.replace(/[^\p{L}\p{N}-]+/gu, '_')
  return [...clean].slice(0, readableLength).join('')
}
