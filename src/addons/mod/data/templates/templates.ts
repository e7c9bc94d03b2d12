import { escapeForRegex } from '@/core/text/addresses'
import { decodeHTML } from '@/core/text/markup'
import { escapeMarkupInCSS } from '@/core/util/html'
import type { Entry } from '../entries'
import type { AccessInformation, DatabaseRecord } from '../wire'

/** A tag as it is written, such as "[[Name]]", and what takes its place. */
export type Tag = [text: string, replace: () => string]

/** Templates are written in an HTML editor, which escapes the characters of a field's name. */
const written: Record<string, string | undefined> = {
  '&': '&(?:amp;)?',
  '<': '(?:<|&lt;)',
  '>': '(?:>|&gt;)',
  '"': '(?:"|&quot;)',
  "'": "(?:'|&#0?39;|&apos;)",
  ' ': '(?: |&nbsp;)',
}

const toPattern = (text: string) =>
  [...decodeHTML(text)].map((character) => written[character] ?? escapeForRegex(character)).join('')

/**
 * Replaces tags literally and whatever their case; of two that read the same, the first counts. It
 * takes one pass, so that no replacement is searched for tags again.
 */
export function replaceTags(template: string | null | undefined, tags: Tag[]): string {
  if (!template || !tags.length) return template ?? ''
  const pattern = new RegExp(tags.map(([text]) => `(${toPattern(text)})`).join('|'), 'gi')
  return template.replace(pattern, (_tag, ...groups) => {
    const [, replace] = tags[groups.findIndex((group) => group !== undefined)]
    return replace()
  })
}

export type ActionName = keyof ReturnType<typeof getActions>

/** Which "##action##" tags an entry gets. The others are removed. */
export function getActions(
  { approval, comments }: Pick<DatabaseRecord, 'approval' | 'comments'>,
  { canapprove }: Pick<AccessInformation, 'canapprove'>,
  { approved, canmanageentry, deleted }: Pick<Entry, 'approved' | 'canmanageentry' | 'deleted'>,
) {
  const decides = approval && canapprove && !deleted
  return {
    more: true,
    moreurl: true,
    user: true,
    userpicture: true,
    timeadded: true,
    timemodified: true,
    edit: canmanageentry && !deleted,
    delete: canmanageentry,
    approve: decides && !approved,
    disapprove: decides && approved,
    approvalstatus: approval,
    comments,
    delcheck: false,
    export: false,
  }
}

/** A block comment, or a line comment. Two slashes inside an address are neither. */
const cssComment = /\/\*[^]*?\*\/|(?<=^|[\s;{}])\/\/.*/g

/** The teacher's style sheet as a part of the text, where it is confined like any text's styles. */
export function toStyleElement(css: string | null | undefined): string {
  if (!css) return ''
  // A "</style>" would close the element.
  const rules = escapeMarkupInCSS(css.replace(cssComment, ''))
  // Nested, a bare "table" is specific enough to win over the application's styles for texts.
  return `<style>:scope{${rules}}</style>`
}
