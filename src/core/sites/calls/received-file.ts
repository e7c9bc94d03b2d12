import type { FileEntry } from '@/core/files/entries'
import { TransferError } from '@/core/files/errors'
import { getMimeType, guessExtensionFromUrl } from '@/core/files/mime'

/** What a site's list says about a file. Some sites tell a wrong size, or none. */
export interface ListedFile {
  /** Bytes. */
  filesize?: number
  mimetype?: string
}

/** What the response itself tells about the file. */
export interface ReceivedFile {
  /** Bytes. */
  size: number
  /** The Content-Type header; empty without one. */
  contentType: string
}

/** Bytes. Login pages and error messages are shorter. */
const maxReplyLength = 1_000_000

/**
 * Rejects with a `TransferError` when the login page of a network or an error of the site came with status
 * 200 in place of a file. Resolves to whether that is still possible, because the expected file is a web
 * page, too.
 */
export async function checkReceivedFile(
  file: FileEntry & ReceivedFile,
  url: string,
  { filesize, mimetype }: ListedFile,
): Promise<boolean> {
  const { size, contentType } = file
  const isText = !contentType || /^\s*text\/|html|json/i.test(contentType)
  if (size === filesize || !isText || size > maxReplyLength) return false
  const text = (await (await file.file()).text()).trimStart()
  // Reported like HTTP 403, since the token may have expired.
  if (isSiteError(text)) throw new TransferError(TransferError.CONNECTION_ERR, 403)
  const format = formatOfReply(text, contentType)
  if (!format) return false
  const extension = guessExtensionFromUrl(url)
  // The extension "php" tells nothing: a script can send any file.
  const expected = (extension !== 'php' && getMimeType(extension)) || mimetype
  const isExpected = expected ? format.test(expected) : !filesize
  if (!isExpected) throw new TransferError(TransferError.NO_ANSWER)
  return isDocument(text)
}

/**
 * The MIME types of files that may begin like this text, or nothing if it cannot be a login page or an error.
 * Reads the text, since some servers send every file as HTML, and others name no type.
 */
function formatOfReply(text: string, contentType: string): RegExp | undefined {
  if (/^\s*text\/(?!html)/i.test(contentType)) return undefined
  if (text.startsWith('<')) return isHtml(text) ? /html/i : undefined
  if (!/^[{["]/.test(text)) return undefined
  return /json/i.test(contentType) ? /json/i : /json|javascript|^text\//i
}

function nameFirstElement(text: string): string {
  return text.match(/<([a-z][\w:.-]*)/i)?.[1].toLowerCase() ?? ''
}

/** Tells HTML from other markup, such as SVG, by its first element. */
function isHtml(text: string): boolean {
  const name = nameFirstElement(text)
  return !!name && !(document.createElement(name) instanceof HTMLUnknownElement)
}

/** Whether it is a whole HTML document, as login pages are. Texts that users type on a site are fragments. */
function isDocument(text: string): boolean {
  const outerElements = ['html', 'head', 'meta', 'title', 'body']
  return /^<!doctype html/i.test(text) || outerElements.includes(nameFirstElement(text))
}

function isSiteError(text: string): boolean {
  if (!text.startsWith('{')) return false
  try {
    const { errorcode, error, exception } = JSON.parse(text) as Record<string, unknown>
    return typeof errorcode === 'string' && !!(error ?? exception)
  } catch {
    return false
  }
}
