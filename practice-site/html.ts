/** Markup that is safe to stand in a page. */
export class Markup {
  constructor(readonly text: string) {}

  toString(): string {
    return this.text
  }
}

type Piece = Markup | Piece[] | string | number | false | undefined

/** Builds markup; whatever is put in is escaped unless it is markup itself. */
export function html(strings: TemplateStringsArray, ...values: Piece[]): Markup {
  return new Markup(String.raw({ raw: strings }, ...values.map(toText)))
}

/** Takes texts that a site's authors wrote as markup. */
export function raw(text: string): Markup {
  return new Markup(text)
}

function toText(value: Piece): string {
  if (value === undefined || value === false) return ''
  if (Array.isArray(value)) return value.map(toText).join('')
  return value instanceof Markup ? value.text : escape(String(value))
}

function escape(text: string): string {
  return text.replace(/[&<>"']/g, (sign) => `&#${sign.charCodeAt(0)};`)
}
