const latin: Record<string, string> = {
  ...{ а: 'a', б: 'b', в: 'v', г: 'g', д: 'd', ђ: 'đ', е: 'e', ж: 'ž', з: 'z', и: 'i', ј: 'j' },
  ...{ к: 'k', л: 'l', љ: 'lj', м: 'm', н: 'n', њ: 'nj', о: 'o', п: 'p', р: 'r', с: 's', т: 't' },
  ...{ ћ: 'ć', у: 'u', ф: 'f', х: 'h', ц: 'c', ч: 'č', џ: 'dž', ш: 'š' },
}

/** Writes a Serbian text in Latin letters. "Љ" becomes "LJ" in a word in capitals, and else "Lj". */
export function toSerbianLatin(text: string): string {
  return text.replace(/\p{Script=Cyrillic}/gu, (letter, index: number) => {
    const written = latin[letter.toLowerCase()] ?? letter
    if (letter === letter.toLowerCase()) return written
    const isInCapitals =
      /^\p{Lu}/u.test(text.slice(index + 1)) || /\p{Lu}$/u.test(text.slice(0, index))
    return isInCapitals ? written.toUpperCase() : written[0].toUpperCase() + written.slice(1)
  })
}
