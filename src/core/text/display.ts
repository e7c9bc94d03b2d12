import { toTag } from '@/core/util/language-tags'

/** Truncates at a word boundary if there is one, and appends `&hellip;`. */
export function shortenText(text: string, length: number): string {
  if (text.length <= length) return text
  const cut = text.slice(0, length)
  const lastSpace = cut.lastIndexOf(' ')
  return `${lastSpace > 0 ? cut.slice(0, lastSpace) : cut}&hellip;`
}

export function twoDigits(number: number | string): string {
  return Number(number) < 10 ? `0${number}` : String(number)
}

/** A title as it stands inside a sentence: in lower case, except in German with its capital nouns. */
export function titleInSentence(title: string, language: string): string {
  const tag = toTag(language)
  return tag === 'de' ? title : title.toLocaleLowerCase(tag)
}

export function ucFirst(text: string): string {
  return text.charAt(0).toUpperCase() + text.slice(1)
}
