const inertDocument = new DOMParser().parseFromString('', 'text/html')

/** Parses HTML in an inert document, where no resource loads and no script runs. */
export function parseInertly(html: string): HTMLElement {
  const container = inertDocument.createElement('div')
  container.innerHTML = html
  return container
}
