/* The icons that Ionicons lacks, drawn in its outline style. */

const outline = (path: string, strokeWidth = 32) =>
  `data:image/svg+xml;utf8,<svg xmlns='http://www.w3.org/2000/svg' viewBox='0 0 512 512'><path d='${path}' fill='none' stroke='currentColor' stroke-width='${strokeWidth}' stroke-linecap='round' stroke-linejoin='round'/></svg>`

/**
 * One stroke draws both bowls: the arcs rise 152 and 168 units, twice their radii of 76 and 84, so
 * they are exact half circles.
 */
export const bold = outline('M152 248h120a76 76 0 0 0 0-152H152v320h136a84 84 0 0 0 0-168h-16', 52)
export const italic = outline('M216 96h176M120 416h176M304 96l-96 320', 36)
export const numberedList = outline(
  'M208 144h240M208 256h240M208 368h240M68 116l36-24v120M64 322c8-38 72-30 66 8-4 26-44 50-66 86h72',
)
/**
 * The coordinates after the last M's first pair are an implicit line, which completes the cross.
 */
export const clearFormat = outline('M96 96h288M256 96l-64 288M320 320l112 112M432 320 320 432')
