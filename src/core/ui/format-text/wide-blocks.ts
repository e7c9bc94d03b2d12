/**
 * Puts each table and displayed formula into a box in which it scrolls when it is wider than the text.
 */
export function boxWideBlocks(text: HTMLElement) {
  for (const block of text.querySelectorAll<HTMLElement>('table, math[display=block]')) {
    if (block.parentElement?.closest('table')) continue
    const box = text.ownerDocument.createElement('div')
    box.className = 'qx-wide-block'
    const side = block.style.float || block.getAttribute('align') || ''
    if (/^(left|right)$/i.test(side)) box.style.float = side
    block.replaceWith(box)
    box.append(block)
  }
}
