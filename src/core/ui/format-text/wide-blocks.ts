/**
 * Puts each table, displayed formula and image map into a box in which it scrolls when it is wider than the text.
 */
export function boxWideBlocks(text: HTMLElement) {
  for (const block of text.querySelectorAll<HTMLElement>(
    'table, math[display=block], img[usemap]',
  )) {
    if (block.parentElement?.closest('table')) continue
    const box = text.ownerDocument.createElement('div')
    box.className = 'qx-wide-block'
    floatLike(block, box)
    box.style.clear = block.style.clear
    block.replaceWith(box)
    box.append(block)
  }
}

/** Floats the box to the side that its content asks for. */
function floatLike(element: HTMLElement, box: HTMLElement) {
  const side = element.style.float || element.getAttribute('align') || ''
  if (/^(left|right)$/i.test(side)) box.style.float = side
}
