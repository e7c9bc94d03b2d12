// Imported by the desktop's main process as well, so this file imports nothing.

/**
 * The real name of a ZIP entry. Many writers use UTF-8 without setting the flag for it, and fflate then
 * reads every byte as a character.
 */
export function decodeZipName(name: string): string {
  if (/[\u0100-\uffff]/.test(name)) return name
  try {
    const bytes = Uint8Array.from(name, (character) => character.charCodeAt(0))
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes)
  } catch {
    return name
  }
}
