/**
 * Lets an image shrink with the text and keep its shape, whatever sizes the text's styles give it. Returns
 * a function that, once the image has loaded, tells how wide the text asks it to be, in pixels.
 */
export function letShrink(image: HTMLImageElement): () => number {
  const { style } = image
  // The computed sizes of an element with a box are those of its layout, not those asked for.
  image.classList.add('qx-without-box')
  const { cssFloat, height, marginLeft, marginRight, maxWidth, objectFit, width } =
    getComputedStyle(image)
  image.classList.remove('qx-without-box')
  const margins = [marginLeft, marginRight].filter((margin) => parseFloat(margin))
  if (margins.length || maxWidth !== '100%') {
    const room = ['100%', ...margins].join(' - ')
    style.maxWidth = `min(${room}, ${maxWidth === 'none' ? '100%' : maxWidth})`
  }
  const [wide, high] = [width, height].map(toPixels)
  if (high && wide) {
    style.aspectRatio = `${wide} / ${high}`
    style.height = 'auto'
  } else if (high && width === 'auto') {
    image.addEventListener('load', () => {
      style.width = `${(high * image.naturalWidth) / image.naturalHeight}px`
      style.height = 'auto'
    })
  } else if (high && objectFit === 'fill') {
    // No higher than asked: a picture of one pixel that is stretched to a line would become a large square.
    style.maxHeight = height
    style.height = 'auto'
  }
  const findAskedWidth = () => {
    // A width below 100% never exceeds that of the text.
    if ([width, maxWidth].some((size) => /%$/.test(size) && parseFloat(size) < 100)) return 0
    const asked = wide ?? toPixels(style.width) ?? image.naturalWidth
    return Math.min(asked, toPixels(maxWidth) ?? Infinity)
  }
  image.addEventListener('load', () => {
    const asked = `${findAskedWidth()}px`
    if (cssFloat === 'left') style.marginRight = fillNarrowRest(asked, marginRight)
    if (cssFloat === 'right') style.marginLeft = fillNarrowRest(asked, marginLeft)
    // An image that can shrink would be squeezed to a few pixels by the words of other cells. With a width in
    // per cent it asks for a share of its cell, however narrow that is.
    if (image.closest('td, th') && !width.endsWith('%'))
      style.minWidth = `min(${asked}, 15vw, 8rem)`
  })
  return findAskedWidth
}

/** A margin that fills the rest of the line beside a floating image if words would be broken there. */
function fillNarrowRest(imageWidth: string, margin: string): string {
  // Stands in for a condition, which CSS lacks: far below zero if 7em are left, else more than the whole rest.
  const isNarrow = `(${imageWidth} + 7em - 100%) * 999`
  return `max(${margin}, min(100% - ${imageWidth}, ${isNarrow}))`
}

function toPixels(size: string): number | undefined {
  return size.endsWith('px') ? parseFloat(size) : undefined
}
