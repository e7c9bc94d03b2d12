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

export function ucFirst(text: string): string {
  return text.charAt(0).toUpperCase() + text.slice(1)
}
