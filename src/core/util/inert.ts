const inertDocument = new DOMParser().parseFromString('', 'text/html')

/** Parses HTML in an inert document, where no resource loads and no script runs. */
export function parseInertly(html: string): HTMLElement {
  const container = inertDocument.createElement('div')
  container.innerHTML = html
  return container
}

/** The parser drops a newline at the start of these elements, and `innerHTML` does not put it back. */
const firstLineDropped = 'listing, pre, textarea'

/** `innerHTML` that gives the same content when it is parsed again. */
export function serialise(content: Element): string {
  const added = [...content.querySelectorAll(firstLineDropped)].flatMap(({ firstChild: first }) => {
    const isLost = first instanceof Text && first.data.startsWith('\n')
    if (!isLost) return []
    const newline = new Text('\n')
    first.before(newline)
    return [newline]
  })
  const html = content.innerHTML
  for (const newline of added) newline.remove()
  return html
}
