/** `document` exposes these elements by name, even over its own members; an image also by id. */
const exposedOnDocument = ['embed', 'form', 'iframe', 'img', 'object']

/** A form exposes these elements by name and id, even over its own members. */
const exposedOnForm = [
  'button',
  'fieldset',
  'img',
  'input',
  'object',
  'output',
  'select',
  'textarea',
]

/**
 * Members of a form that a field may shadow: reflected attributes and native submission, which neither
 * Vue nor the application uses on a form that holds a site's fields.
 */
const unusedFormMembers = [
  ...['action', 'autocomplete', 'dir', 'encoding', 'enctype', 'hidden', 'id', 'lang', 'length'],
  ...['method', 'name', 'part', 'prefix', 'rel', 'reset', 'role', 'slot', 'submit', 'target'],
  ...['title', 'translate'],
]

/**
 * Whether an attribute would shadow a member of `document` or of a surrounding form that code relies
 * on (DOM clobbering). On other elements a name or id shadows nothing built in.
 */
export function wouldClobber(element: Element, attribute: string, value: string): boolean {
  if (attribute !== 'name' && attribute !== 'id') return false
  const tag = element instanceof HTMLFormElement ? 'form' : element.localName
  const isOnDocument = attribute === 'name' ? exposedOnDocument.includes(tag) : tag === 'img'
  if (isOnDocument && (value in Document.prototype || value === 'location')) return true
  return wouldClobberForm(element, value)
}

/** Whether an element's name or id would shadow a member of a surrounding form that code relies on. */
export function wouldClobberForm({ localName }: Element, name: string): boolean {
  const shadowsForm = name in HTMLFormElement.prototype && !unusedFormMembers.includes(name)
  return shadowsForm && exposedOnForm.includes(localName)
}
