/** HTML that needs no further escaping. */
export class Markup {
  constructor(readonly text: string) {}

  toString(): string {
    return this.text
  }
}

type Piece = Markup | Piece[] | string | number | false | undefined

/** A template tag that escapes every value except `Markup`. */
export function html(strings: TemplateStringsArray, ...values: Piece[]): Markup {
  return new Markup(String.raw({ raw: strings }, ...values.map(toText)))
}

/** Marks a string as trusted HTML. */
export function raw(text: string): Markup {
  return new Markup(text)
}

function toText(value: Piece): string {
  if (value === undefined || value === false) return ''
  if (Array.isArray(value)) return value.map(toText).join('')
  return value instanceof Markup ? value.text : escape(String(value))
}

/** The text of simple markup, with its lines. */
export function toPlain(markup: string): string {
  const text = markup.replace(/<br\s*\/?>/gi, '\n').replace(/<[^>]*>/g, '')
  const signs = { '&lt;': '<', '&gt;': '>', '&quot;': '"', '&#039;': "'", '&amp;': '&' }
  return Object.entries(signs).reduce(
    (plain, [entity, sign]) => plain.replaceAll(entity, sign),
    text,
  )
}

export function escape(text: string): string {
  return text.replace(/[&<>"']/g, (sign) => `&#${sign.charCodeAt(0)};`)
}
