import type { Services } from '@/kernel/services'
import { isLocalFile } from '@/core/files/addresses'
import { parseInertly } from '@/core/util/inert'
import { isPluginFileUrl } from '@/core/util/urls'
import { held, holdExternalContent, useOf, type ExternalContentOptions } from '../external-content'
import { chooseAddress } from '../external-content/addresses'

/*
 * Converts between a site's HTML and the DOM that is edited. Whatever must not take effect in the
 * editor is parked in another attribute and put back on the way out, so it survives undo and
 * cut-and-paste.
 */

const fileAttributes = ['src', 'poster', 'background']
/** A form control in the text must not take part in the form around the editor. */
const controlAttributes = ['name', 'for', 'required', 'pattern']
const controls = 'button, fieldset, input, label, output, select, textarea'

const textBlocks = 'blockquote, div, h1, h2, h3, h4, h5, h6, li, p, pre, td, th'
/** Without text, these show nothing. */
const formattingOnly = 'blockquote, br, div, em, h3, h4, li, ol, p, pre, strong, ul'

/** Harmless on the site, but removed by the sanitiser. */
const keptAttributes = ['allow', 'sandbox', 'sizes', 'srcset', 'target']
const kept = (attribute: string) => `data-qx-${attribute}`
const keptTag = kept('tag')
const mathStandIns = new Map([
  ['semantics', 'mrow'],
  ['annotation', 'mtext'],
])

/** Sanitises HTML for editing. Nothing in the result loads before `showFiles`. */
export function toEditable(qx: Services, html: string): HTMLElement {
  const original = parseInertly(html)
  for (const element of original.querySelectorAll('*')) {
    for (const name of keptAttributes) moveAttribute(element, name, kept(name))
    const standIn = standInFor(element)
    if (standIn) rename(element, standIn).setAttribute(keptTag, element.localName)
  }

  const content = qx.$qxText.sanitise(original.innerHTML)
  holdExternalContent(content)
  for (const frame of content.querySelectorAll('iframe')) moveAttribute(frame, 'src', held('src'))
  for (const sheet of content.querySelectorAll(`style:not([${held('rules')}])`)) {
    sheet.setAttribute(held('rules'), sheet.textContent)
    sheet.textContent = ''
  }
  for (const control of content.querySelectorAll(controls)) {
    for (const name of controlAttributes) moveAttribute(control, name, held(name))
    control.setAttribute('form', '')
  }
  return content
}

/** The inverse of `toEditable`. Formatting without any content gives an empty text. */
export function toSiteHtml(editedHtml: string): string {
  const content = restore(editedHtml)
  const isEmpty = !content.textContent.trim() && !content.querySelector(`:not(${formattingOnly})`)
  return isEmpty ? '' : content.innerHTML
}

/** The HTML of a range, inside the formatting, list or table that surrounds it. */
export function htmlOfRange(range: Range, root: Element): string {
  const { commonAncestorContainer: common } = range
  let content: Node = range.cloneContents()
  let parent = common instanceof Element ? common : common.parentElement
  while (parent && parent !== root && !parent.matches(textBlocks)) {
    const wrapper = parent.cloneNode()
    wrapper.appendChild(content)
    content = wrapper
    parent = parent.parentElement
  }
  const container = parseInertly('')
  container.append(content)
  return container.innerHTML
}

/** HTML copied from one of the application's own screens has local URLs and tokens in it. */
export function cleanPasted(html: string): string {
  const content = restore(html)
  for (const name of [...fileAttributes, 'href']) {
    for (const element of content.querySelectorAll(`[${name}]`)) {
      const url = element.getAttribute(name) ?? ''
      if (!isLocalFile(url) && !url.startsWith('blob:'))
        element.setAttribute(name, withoutToken(url))
      else if (name === 'src') element.remove()
      else element.removeAttribute(name)
    }
  }
  return content.innerHTML
}

export function withoutToken(url: string): string {
  if (!isPluginFileUrl(url) || !URL.canParse(url)) return url
  const parsed = new URL(url)
  if (!parsed.searchParams.has('token')) return url
  parsed.searchParams.delete('token')
  return parsed.href
}

/** Loads the images and media that are still held, from the file pool where it has them. */
export function showFiles(qx: Services, content: Element, owner: ExternalContentOptions) {
  async function show(element: Element, name: string) {
    const use = name === 'src' ? useOf(element) : 'image'
    const url = await chooseAddress(qx, element.getAttribute(held(name)) ?? '', use, owner)
    if (!url) return
    element.setAttribute(name, url)
    // A player does not notice that one of its sources has changed.
    if (element.localName === 'source') element.closest<HTMLMediaElement>('audio, video')?.load()
  }

  for (const name of fileAttributes) {
    const waiting = content.querySelectorAll(`[${held(name)}]:not([${name}], iframe)`)
    for (const element of waiting) void show(element, name)
  }
}

function restore(html: string): HTMLElement {
  const content = parseInertly(html)
  for (const element of content.querySelectorAll('*')) {
    if (!element.hasAttributes()) continue
    for (const name of [...fileAttributes, ...controlAttributes, 'style']) {
      moveAttribute(element, held(name), name)
    }
    for (const name of keptAttributes) moveAttribute(element, kept(name), name)
    element.removeAttribute('form')
    if (element.localName === 'style') {
      element.textContent = takeAttribute(element, held('rules')) ?? element.textContent
    }
    const tag = takeAttribute(element, keptTag)
    // A hostile text can set this attribute itself, for example to "script".
    if (tag && /^[a-z][a-z\d-]*$/.test(tag) && standInFor(createLike(element, tag))) {
      rename(element, tag)
    }
  }
  return content
}

/** The element that represents one which the sanitiser would drop, such as a filter's `<nolink>`. */
function standInFor(element: Element): string | undefined {
  if (element instanceof MathMLElement) return mathStandIns.get(element.localName)
  const isCustom = element instanceof HTMLElement && element.localName.includes('-')
  return isCustom || element instanceof HTMLUnknownElement ? 'span' : undefined
}

function createLike(element: Element, tag: string): Element {
  return element.ownerDocument.createElementNS(element.namespaceURI, tag)
}

function rename(element: Element, tag: string): Element {
  const renamed = createLike(element, tag)
  for (const attribute of [...element.attributes]) {
    renamed.setAttributeNode(element.removeAttributeNode(attribute))
  }
  renamed.append(...element.childNodes)
  element.replaceWith(renamed)
  return renamed
}

function takeAttribute(element: Element, name: string): string | null {
  const value = element.getAttribute(name)
  element.removeAttribute(name)
  return value
}

function moveAttribute(element: Element, from: string, to: string) {
  const value = takeAttribute(element, from)
  if (value !== null) element.setAttribute(to, value)
}
