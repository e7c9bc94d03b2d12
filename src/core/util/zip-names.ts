// Imported by the desktop's main process as well, so this file imports nothing.

/** The upper half of code page 850, in which Windows Explorer writes names in much of the world. */
const codePage =
  'ÇüéâäàåçêëèïîìÄÅÉæÆôöòûùÿÖÜø£Ø×ƒáíóúñÑªº¿®¬½¼¡«»░▒▓│┤ÁÂÀ©╣║╗╝¢¥┐└┴┬├─┼ãÃ╚╔╩╦╠═╬¤ðÐÊËÈıÍÎÏ┘┌█▄¦Ì▀ÓßÔÒõÕµþÞÚÛÙýÝ¯´\u00ad±‗¾¶§÷¸°¨·¹³²■\u00a0'

/** Finds letters of the code page, where Latin-1 has control characters, or signs but no letters. */
const inCodePage = /[\x80-\x9f]|^[^\xc0-\xff]*[\xa0-\xa5][^\xc0-\xff]*$/

/**
 * The real name of a ZIP entry. Without the flag for UTF-8 fflate reads every byte as a character, but
 * many writers use UTF-8 all the same, or a code page.
 */
export function decodeZipName(name: string): string {
  if (/[\u0100-\uffff]/.test(name)) return name
  try {
    const bytes = Uint8Array.from(name, (character) => character.charCodeAt(0))
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes)
  } catch {
    if (!inCodePage.test(name)) return name
    return name.replace(/[\x80-\xff]/g, (letter) => codePage[letter.charCodeAt(0) - 0x80])
  }
}
