import { escapeHTML, wordsOf } from '@/core/text/markup'
import { parseInertly } from '@/core/util/inert'

/* How a search recognises work that may have reached the site although its answer never came. */

/** How far a list on the site went, by the site's own clock. */
export interface Mark {
  /** Seconds. */
  time: number
  /** The items that were created in that second. */
  ids: number[]
}

interface Item {
  id: number
  created: number
}

/** Takes a list's latest items, so that a later search can tell which are new. */
export function markOf(latest: Item[]): Mark {
  return markAt(Math.max(0, ...latest.map(({ created }) => created)), latest)
}

/** Like `markOf`, for a list in another order, whose first items may not be the newest. */
export function markAt(time: number, latest: Item[]): Mark {
  return { time, ids: latest.filter(({ created }) => created >= time).map(({ id }) => id) }
}

/** Whether an item was created after the mark was taken. */
export function isSince({ time, ids }: Mark, { id, created }: Item): boolean {
  return created >= time && !ids.includes(id)
}

/**
 * Whether two texts have the same words: the site cleans markup. Read them with `filter: false`, since
 * display filters change words, too.
 */
export function isSameText(a: string, b: string): boolean {
  return wordsOf(a) === wordsOf(b)
}

/**
 * The words and pictures of a text that others can edit, too: they may have changed only a picture. Pictures
 * are compared by their file names, since sites change their addresses. Those that are no files, such as
 * "data:" URLs, are left out, since sites may remove them.
 */
export function wordsAndPicturesOf(html: string): string {
  const pictures = [...parseInertly(html).querySelectorAll('img')]
    .filter(({ src }) => !/^(blob|data|file):/.test(src))
    .map(({ src }) =>
      src
        .replace(/[?#].*/, '')
        .split('/')
        .at(-1),
    )
  return wordsOf(html) + pictures.join(' ')
}

/** Whether two titles are the same. `typed` is plain text: sites keep, escape or remove the tags in it. */
export function isSameTitle(onSite: string, typed: string): boolean {
  const withoutTags = typed.replace(/<(?!\s)[^>]*>?/g, '')
  const readings = [typed, escapeHTML(typed), escapeHTML(withoutTags)]
  return readings.some((reading) => isSameText(onSite, reading))
}

interface Named {
  filename: string
}

/** A file's name without the characters that sites remove from names. */
const cleanName = ({ filename }: Named) => filename.replace(/[^\p{L}\p{N}.]+/gu, '')

/** Sorts files by name, so that two lists with the same names have the same order. */
export function sortByName<T extends Named>(files: T[]): T[] {
  const order = (a: string, b: string) => Number(a > b) - Number(a < b)
  return files.toSorted((a, b) => order(cleanName(a), cleanName(b)))
}

/** Whether two lists have files of the same names. */
export function hasSameFiles(a: Named[] = [], b: Named[] = []) {
  const namesOf = (files: Named[]) => sortByName(files).map(cleanName)
  return namesOf(a).join('/') === namesOf(b).join('/')
}
