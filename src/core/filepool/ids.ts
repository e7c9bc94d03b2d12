import { md5 } from 'js-md5'
import { guessExtensionFromUrl, removeExtension } from '@/core/files/mime'
import { getLastFileWithoutParams } from '@/core/text/addresses'
import { safeDecodeURIComponent } from '@/core/util/decoding'
import { decodeHTML } from '@/core/text/markup'
import type { ComponentId, ContentFile, FileEventName } from './types'

/**
 * The revision number in the URL of a site's file: `pluginfile.php/<context>/<component>/content/4/`.
 * In a database activity that number identifies the entry.
 */
const revisionPattern =
  /(^[^?#]*?\/pluginfile\.php(?:\?file=)?\/\d+\/(?!mod_data\/)\w+\/content\/)(\d+)(?=\/)/

/** The query parameters that authenticate a download. */
const accessParam = /^(?:token|offline)=/
/** Like `accessParam`, plus `forcedownload`, which does not change the content. */
const volatileParam = /^(?:token|offline|forcedownload)=/

/** Special characters that are part of a name or value in a decoded URL, such as the "?" of `Why?.pdf`. */
const decodedCharacters = /[%#]|\?(?=[^=]*\.\w+$)/g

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

/** The revision number in a file's URL; 0 without one. */
export function getRevisionFromUrl(url: string): number {
  return Number(url.match(revisionPattern)?.[2] ?? 0)
}

export function getRevisionFromFileList(files: ContentFile[]): number {
  return Math.max(0, ...files.map(addressOf).map(getRevisionFromUrl))
}

export function getTimemodifiedFromFileList(files: ContentFile[]): number {
  return Math.max(0, ...files.map(({ timemodified }) => timemodified || 0))
}

/**
 * Some sites do not say when a file was changed. Then the time of the text that it belongs to stands in:
 * without a newer time, a downloaded file counts as current, even if another has replaced it on the site.
 */
export function withTimes<F extends ContentFile>(files?: F[], time = 0): F[] | undefined {
  return files?.map((file) => ({ ...file, timemodified: file.timemodified || time }))
}

/** The URL of a file, for which sites use either of two fields. */
export function addressOf({ url, fileurl }: ContentFile): string {
  return url || fileurl || ''
}

/** Where a site keeps a file, which its records and its texts may address differently. */
export function getPathOnSite(file: ContentFile): string {
  const path = addressOf(file).replace(/^[^?#]*?\/pluginfile\.php(?:\?file=)?/, '')
  return safeDecodeURIComponent(path.split(/[?&#]/)[0])
}

/** The URL to store; the current token is added at download time. */
export function withoutToken(url: string): string {
  return removeParams(url, accessParam)
}

/**
 * An id that ignores revision, encoding and token. Safe as a file name.
 *
 * It is made of the decoded URL. Where that would read as another URL, because an encoded delimiter
 * such as %3F became a real one, the parsed URL is used instead: two files never share an id.
 */
export function getFileId(url: string): string {
  const address = toStableUrl(url)
  const text = decodeHTML(safeDecodeURIComponent(address))
  const parsed = parseAddress(address)
  const isPlain = parseAddress(text.replace(decodedCharacters, encodeURIComponent)) === parsed
  return `${guessFilename(text)}_${md5(isPlain ? `url:${text}` : `parsed:${parsed}`)}`
}

/** The legacy file id, which still names the folders of unpacked packages. */
export function getOldFileId(url: string): string {
  const address = toStableUrl(url)
  const extension = isTokenFile(address) && guessExtensionFromUrl(address)
  const ending = extension && extension !== 'php' ? `.${extension}` : ''
  return md5(`url:${address}`) + ending
}

/**
 * Identifies a download by URL and path. It ignores the revision, as all revisions are written to one file.
 */
export function getFileDownloadId(url: string, path: string): string {
  return md5(`${toStableUrl(url)}###${path}`)
}

export function getFileEventName(siteId: string, fileId: string): FileEventName {
  return `qxFilepoolFile:${siteId}:${fileId}`
}

/** The URL without the parts that change: revision, token, and http versus https. */
function toStableUrl(url: string): string {
  const address = url
    .replace(revisionPattern, (_, start: string) => `${start}0`)
    .replace(/^http:/i, 'https:')
  return isTokenFile(address) ? removeParams(address, volatileParam) : address
}

function isTokenFile(url: string): boolean {
  return url.split('?')[0].includes('/webservice/pluginfile')
}

function removeParams(url: string, param: RegExp): string {
  const [path] = url.split('?')
  const query = url.slice(path.length + 1)
  const kept = query.split(/&(?:amp;)?/).filter((part) => part && !param.test(part))
  return kept.length ? `${path}?${kept.join('&')}` : path
}

/** The URL's parts, each decoded by itself, so that an encoded "/" or "&" differs from a real one. */
function parseAddress(url: string): string {
  if (!URL.canParse(url)) return url
  const { host, pathname, search } = new URL(url)
  const params = search.slice(1).replaceAll('+', ' ').split('&')
  return JSON.stringify([
    host,
    pathname.split('/').map(safeDecodeURIComponent),
    params.map((param) => param.split('=').map(safeDecodeURIComponent)),
  ])
}

function guessFilename(url: string): string {
  const name = removeExtension(getLastFileWithoutParams(url.split('?')[0]))
  const clean = name.replace(/[^\p{L}\p{N}-]+/gu, '_')
  return [...clean].slice(0, readableLength).join('')
}
