import type { ModuleContent } from '@/core/components/course/types'
import { getExtensionType, getFileExtension, getMimeType } from '@/core/files/mime'
import { escapeHTML } from '@/core/text/markup'

/** The display options that allow embedding. With any other the file opens outside the screen. */
export const DISPLAY_AUTO = 0
export const DISPLAY_EMBED = 1

export function isHtmlFile(filename: string): boolean {
  return getMimeType(getFileExtension(filename)) === 'text/html'
}

/** Markup that shows an image or plays a recording; empty for any other file. */
export function embedFile({ filename, fileurl }: ModuleContent): string {
  const extension = getFileExtension(filename)
  const kind = getExtensionType(extension)
  const [name, src, type] = [filename, fileurl, getMimeType(extension)].map(escapeHTML)
  if (kind === 'image') return `<img src="${src}" alt="${name}">`
  if (kind !== 'audio' && kind !== 'video') return ''
  return `<${kind} controls title="${name}" src="${src}"><source src="${src}" type="${type}"></${kind}>`
}

/** Whether the file is a document of a cloud repository, which has an editor on the web. */
export function shouldOpenInBrowser(file: ModuleContent): boolean {
  const { isexternalfile, mimetype, repositorytype } = file
  if (!isexternalfile || !mimetype) return false
  if (mimetype.includes('application/vnd.google-apps.')) return true
  return (
    repositorytype === 'onedrive' &&
    (mimetype.includes('application/vnd.openxmlformats-officedocument') ||
      ['text/plain', 'document/unknown'].includes(mimetype))
  )
}

/** Without these parameters the site redirects to a cloud document, instead of sending an export of it. */
export function withoutDownloadParams(url: string): string {
  return url
    .replace('&offline=1', '')
    .replace(/forcedownload=\d+&/, '')
    .replace(/[?&]forcedownload=\d+/, '')
}
