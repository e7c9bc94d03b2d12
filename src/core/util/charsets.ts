// Imported by the desktop's main process as well, so this file imports nothing.

/**
 * The MIME type to serve a downloaded text with. A page in a legacy encoding declares its own charset,
 * which also holds for its scripts and styles.
 */
export function withCharset(type: string, content: Uint8Array): string {
  if (isInUtf8(content)) return `${type};charset=utf-8`
  const start = new TextDecoder('windows-1252').decode(content.subarray(0, 4096))
  // Without a charset, a page in a frame would take over that of the page around it.
  const lacksCharset = type === 'text/html' && !/<meta[^>]+charset/i.test(start)
  return lacksCharset ? `${type};charset=windows-1252` : type
}

/** False for plain ASCII, since such a page may have a script in the legacy encoding that it declares. */
function isInUtf8(content: Uint8Array): boolean {
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(content).length < content.length
  } catch {
    return false
  }
}
