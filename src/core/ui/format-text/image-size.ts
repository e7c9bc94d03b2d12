/**
 * Lets an image shrink with the text and keep its shape, whatever sizes the text's styles give it. Returns
 * a function that, once the image has loaded, tells how wide the text asks it to be, in pixels.
 */
export function letShrink(image: HTMLImageElement): () => number {
  const { style } = image
  const { height, margins, maxWidth, objectFit, width } = readAskedSizes(image)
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
    style.height = 'auto'
  }
  return () => {
    // A width below 100% never exceeds that of the text.
    if ([width, maxWidth].some((size) => /%$/.test(size) && parseFloat(size) < 100)) return 0
    const asked = wide ?? toPixels(style.width) ?? image.naturalWidth
    return Math.min(asked, toPixels(maxWidth) ?? Infinity)
  }
}

/** Hides the image while it reads, since the computed sizes would otherwise be those of its layout. */
function readAskedSizes(image: HTMLImageElement) {
  image.classList.add('qx-without-box')
  const { height, marginLeft, marginRight, maxWidth, objectFit, width } = getComputedStyle(image)
  const margins = [marginLeft, marginRight].filter((margin) => parseFloat(margin))
  const sizes = { height, margins, maxWidth, objectFit, width }
  image.classList.remove('qx-without-box')
  return sizes
}

function toPixels(size: string): number | undefined {
  return size.endsWith('px') ? parseFloat(size) : undefined
}
