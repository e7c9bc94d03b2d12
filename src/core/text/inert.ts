const inertDocument = new DOMParser().parseFromString('', 'text/html')

/** Reads markup into an element where nothing of it loads or runs. */
export function parseInertly(html: string): HTMLElement {
  const container = inertDocument.createElement('div')
  container.innerHTML = html
  return container
}
