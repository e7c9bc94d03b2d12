import { md5 } from 'js-md5'
import { guessExtensionFromUrl, removeExtension } from '@/core/files/mime'
import { getLastFileWithoutParams } from '@/core/text/addresses'
import { safeDecodeURIComponent } from '@/core/text/decoding'
import { decodeHTML } from '@/core/text/markup'
import type { ComponentId, ContentFile, FileEventName } from './types'

/** The part of an address that changes whenever the file does. */
const revisionPattern = /\/content\/(\d+)\//

/** Parameters with which a site gives a file to the application, in a row of any length. */
const accessParams = /([?&])(?:(?:token|offline)=[^&]*(?:&|$))+/g
/** The same with those that change only how a browser would treat the file. */
const passingParams = /([?&])(?:(?:token|offline|forcedownload)=[^&]*(?:&|$))+/g

/** Letters of a file's own name that its id begins with, so that people recognise it on disk. */
const readableLength = 40

/** One form for ids that mean the same, since "12", "12abc" and 12 are different keys to a database. */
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

/** Lists of files name the address either way. */
export function addressOf({ url, fileurl }: ContentFile): string {
  return url || fileurl || ''
}

/** An address as it may be stored: any token may read the file later. */
export function withoutToken(url: string): string {
  return removeParams(url, accessParams)
}

/** One id for every revision and spelling of an address, whoever asks. Usable as a file name. */
export function getFileId(url: string): string {
  const decoded = decodeHTML(safeDecodeURIComponent(toLasting(url)))
  const text = isTokenFile(decoded) ? removeParams(decoded, passingParams) : decoded
  return `${guessFilename(text)}_${md5(`url:${text}`)}`
}

/** The id that older versions gave. Folders of unpacked packages still go by it. */
export function getOldFileId(url: string): string {
  const address = toLasting(url)
  if (!isTokenFile(address)) return md5(`url:${address}`)
  const text = removeParams(address, passingParams)
  const extension = guessExtensionFromUrl(text)
  const ending = extension && extension !== 'php' ? `.${extension}` : ''
  return md5(`url:${text}`) + ending
}

/** Names the download of a file to a path; two revisions at once would be in each other's way. */
export function getFileDownloadId(url: string, path: string): string {
  return md5(`${toLasting(url)}###${path}`)
}

export function getFileEventName(siteId: string, fileId: string): FileEventName {
  return `qxFilepoolFile:${siteId}:${fileId}`
}

/** What stays of an address when the file changes, and when its site moves to https. */
function toLasting(url: string): string {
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
