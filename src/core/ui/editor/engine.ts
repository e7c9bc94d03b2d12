import { Jodit } from 'jodit/esm/jodit.js'
import 'jodit/esm/plugins/backspace/backspace.js'
import 'jodit/esm/plugins/bold/bold.js'
import 'jodit/esm/plugins/delete/delete.js'
import 'jodit/esm/plugins/enter/enter.js'
import 'jodit/esm/plugins/format-block/format-block.js'
import 'jodit/esm/plugins/hotkeys/hotkeys.js'
import 'jodit/esm/plugins/ordered-list/ordered-list.js'
import 'jodit/esm/plugins/redo-undo/redo-undo.js'
import 'jodit/esm/plugins/wrap-nodes/wrap-nodes.js'
import type { Services } from '@/kernel/services'
import type { ExternalContentOptions } from '../external-content'
import { showFiles, toEditable } from './editable'
import { outsideParagraphs, wrapLooseText } from './loose-text'
import { ParkedMarkup } from './parked'
import { exportHtml, readPasted } from './pasted'
import { htmlOfRange, toSiteHtml } from './site-html'
import type { Caret } from './typed-text'

export type Command =
  'bold' | 'italic' | 'formatBlock' | 'insertOrderedList' | 'insertUnorderedList' | 'removeFormat'

const formatting = /^(bold|italic|formatblock|insert(un)?orderedlist|removeformat|unlink)$/

/** The formatting at the caret. */
export interface Formats {
  bold?: boolean
  italic?: boolean
  /** Tag names. */
  block?: string
  list?: string
  /** The URL of the link. */
  link?: string
}

interface EngineOptions {
  owner(): ExternalContentOptions
  onChange(text: string): void
  onFormats(formats: Formats): void
}

/**
 * The editable area. Jodit supplies the commands, key handling and undo; none of its UI is used. All
 * HTML enters through `toEditable` and leaves through `toSiteHtml`.
 */
export class Engine {
  readonly area: HTMLElement
  readonly #jodit: Jodit
  readonly #listeners = new AbortController()
  /** The text as it was given, and as the editor serialises it. Unset while it is being replaced. */
  #opened?: { text: string; normalised: string }
  #text?: string
  #parked = new ParkedMarkup()
  /** The last selection in the area; the toolbar and the link dialog take the real one away. */
  #range?: Range
  #hasOwnUndoStep = false

  constructor(
    private readonly qx: Services,
    host: HTMLElement,
    private readonly options: EngineOptions,
  ) {
    // A timeout of 0 turns off the throttling of change events.
    const timing = { defaultTimeout: 0, triggerChangeEvent: false }
    const wrapNodes = { exclude: outsideParagraphs, emptyBlockAfterInit: true }
    const config = { toolbar: false, tabIndex: 0, wrapNodes, ...timing }
    // Jodit mirrors its value here at every key. A textarea would build a node for each line.
    const mirror = Object.assign(document.createElement('input'), { type: 'hidden' })
    this.#jodit = Jodit.make(mirror, config)
    host.append(this.#jodit.workplace)
    this.area = this.#jodit.editor

    let last = { edited: '', text: '' }
    this.#jodit.events
      .on('afterGetValueFromEditor', (data: { value: string }) => {
        // Jodit asks for the value several times at each key.
        if (data.value !== last.edited)
          last = { edited: data.value, text: this.#toSiteHtml(data.value) }
        data.value = last.text
      })
      // On undo and redo, Jodit would assign a snapshot to innerHTML, which holds no previews.
      .on('beforeSetNativeEditorValue', ({ value }: { value: string }) => {
        this.#render(this.#toSiteHtml(value))
        return true
      })
      .on('beforeCommand', (name: string) => {
        if (formatting.test(name)) this.#startUndoStep()
      })
      .on('change', (value: string) => this.#reportChange(value))

    const { signal } = this.#listeners
    const onKeydown = (event: KeyboardEvent) => {
      this.#endUndoStep()
      // WebKit ends a composition before the Enter that confirms it, and Jodit would start a paragraph.
      if (event.keyCode === 229) event.stopImmediatePropagation()
    }
    // Captured, to come before Jodit's own listener, which handles some keys.
    this.area.addEventListener('keydown', onKeydown, { signal, capture: true })
    this.area.addEventListener('copy', (event) => this.#copy(event), { signal })
    this.area.addEventListener('cut', (event) => this.#copy(event), { signal })
    this.area.addEventListener('dragstart', (event) => this.#exportSelection(event.dataTransfer), {
      signal,
    })
    // selectionchange is asynchronous and can come after the focus has moved on.
    this.area.addEventListener('blur', () => this.#trackSelection(), { signal })
    this.area.addEventListener('beforeinput', (event) => this.#paste(event), { signal })
    document.addEventListener('selectionchange', () => this.#trackSelection(), { signal })
    this.area.addEventListener('click', ignoreLink, { signal })
    this.area.addEventListener('auxclick', ignoreLink, { signal })
  }

  /** Replaces the text and forgets the undo history, unless it is the current text. */
  open(text: string) {
    if (text === this.#text) return
    this.#opened = this.#range = undefined
    this.#parked = new ParkedMarkup()
    this.#render(text)
    this.#jodit.setEditorValue()
    this.#jodit.history.clear()
    this.#opened = { text, normalised: this.#jodit.value }
    this.#text = text
  }

  setDisabled(disabled: boolean) {
    this.#jodit.setDisabled(disabled)
  }

  /** Returns to the last selection, or goes to a place in a text that has only plain paragraphs. */
  focus(caret?: Caret) {
    this.#trackSelection()
    const range = caret ? this.#rangeAt(caret) : this.#range
    this.#jodit.selection.focus()
    if (range) this.#jodit.selection.selectRange(range)
  }

  run(command: Command, value?: string) {
    this.focus()
    this.#jodit.execCommand(command, false, value)
    this.#trackSelection()
  }

  /** Changes the link at the caret, links the selection, or inserts the URL as a link. */
  link(url: string) {
    this.focus()
    this.#startUndoStep()
    const link = this.#closest('a')
    if (link) link.setAttribute('href', url)
    else this.#jodit.nativeExecCommand('createLink', false, url)
    this.#jodit.selection.range.collapse(false)
    this.#jodit.setEditorValue()
  }

  unlink() {
    this.focus()
    const link = this.#closest('a')
    if (link) this.#jodit.selection.select(link)
    this.#jodit.execCommand('unlink')
  }

  destroy() {
    this.#listeners.abort()
    this.#jodit.destruct()
  }

  #toSiteHtml(editedHtml: string): string {
    return toSiteHtml(editedHtml, this.#parked)
  }

  #render(text: string) {
    const content = toEditable(this.qx, text || '<p><br></p>', this.#parked)
    wrapLooseText(content, this.#parked)
    this.area.replaceChildren(...content.childNodes)
    this.#showContent()
  }

  /** Shows the files and previews of content that is new in the area. */
  #showContent() {
    showFiles(this.qx, this.area, this.options.owner())
    this.#parked.showPreviews(this.area)
  }

  #reportChange(value: string) {
    if (!this.#opened) return
    this.#text = value === this.#opened.normalised ? this.#opened.text : value
    this.options.onChange(this.#text)
    this.#trackSelection()
  }

  #copy(event: ClipboardEvent) {
    if (!this.#exportSelection(event.clipboardData)) return
    event.preventDefault()
    if (event.type !== 'cut') return
    this.#startUndoStep()
    this.#jodit.execCommand('delete')
  }

  /** Exports the site's HTML. The browser's copy would have local URLs, tokens and the theme's styles. */
  #exportSelection(transfer: DataTransfer | null): boolean {
    const { range } = this.#jodit.selection
    if (range.collapsed || !transfer) return false
    exportHtml(transfer, this.#toSiteHtml(htmlOfRange(range, this.area)))
    transfer.setData('text/plain', String(getSelection()))
    return true
  }

  /** Sanitises what is pasted or dropped. Plain text is left to the browser; files are refused. */
  #paste(event: InputEvent) {
    const { dataTransfer: transfer } = event
    if (/^insertFrom/.test(event.inputType)) this.#startUndoStep()
    if (!transfer) return
    const hasHtml = !!transfer.getData('text/html')
    if (hasHtml || transfer.files.length) event.preventDefault()
    const html = hasHtml && readPasted(this.qx, transfer)
    if (!html) return
    const { innerHTML } = toEditable(this.qx, html, this.#parked)
    // The browser's command merges paragraphs and drops redundant styles, as its own paste does.
    this.#jodit.nativeExecCommand('insertHTML', false, innerHTML)
    this.#showContent()
    this.#jodit.setEditorValue()
  }

  /** Jodit makes one undo step of each second, so undoing a paste would undo the typing before it, too. */
  #startUndoStep() {
    this.#endUndoStep(true)
    this.#hasOwnUndoStep = true
  }

  #endUndoStep(isDue = this.#hasOwnUndoStep) {
    if (isDue) this.#jodit.events.fire('internalUpdate')
    this.#hasOwnUndoStep = false
  }

  #rangeAt({ line, column }: Caret): Range | undefined {
    const node = this.area.children[line]?.firstChild
    if (!(node instanceof Text)) return undefined
    const range = document.createRange()
    range.setStart(node, Math.min(column, node.length))
    return range
  }

  #trackSelection() {
    const selection = getSelection()
    if (!selection?.rangeCount) return
    const range = selection.getRangeAt(0)
    if (!this.area.contains(range.commonAncestorContainer)) return
    this.#range = range.cloneRange()
    this.options.onFormats({
      bold: !!this.#closest('b, strong'),
      italic: !!this.#closest('i, em'),
      block: this.#closest('p, pre, blockquote, h1, h2, h3, h4, h5, h6')?.localName,
      list: this.#closest('ol, ul')?.localName,
      link: this.#closest('a')?.getAttribute('href') ?? undefined,
    })
  }

  /** The nearest matching element of the text around the start of the selection. */
  #closest(selector: string): Element | undefined {
    const node = this.#jodit.selection.current()
    const found = (node instanceof Element ? node : node?.parentElement)?.closest(selector)
    return found && this.area.contains(found) ? found : undefined
  }
}

/** Chromium follows links in editable text inside SVG, and where a style makes them read-only. */
function ignoreLink(event: Event) {
  const isLink = (target: EventTarget) => target instanceof Element && target.matches('a, area')
  if (event.composedPath().some(isLink)) event.preventDefault()
}
