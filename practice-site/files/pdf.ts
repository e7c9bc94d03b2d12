/**
 * Writes a small PDF by hand. Paragraphs are wrapped into lines, lines are cut into pages, each
 * page is drawn as a text stream, and the finished objects are numbered and indexed at the end.
 * Object references are worked out from list positions, so the order of the objects matters.
 */
const pageLines = 46
const lineLength = 88

interface Line {
  text: string
  size: number
}

/** A minimal PDF with a title and paragraphs. */
export function makePdf([title, ...paragraphs]: string[]): Buffer {
  const lines: Line[] = [{ text: title, size: 20 }, ...paragraphs.flatMap(wrap)]
  // The title counts as a line: 100 lines make three pages of 46, 46 and 8.
  const pages = Array.from({ length: Math.ceil(lines.length / pageLines) }, (_, page) =>
    lines.slice(page * pageLines, (page + 1) * pageLines),
  )
  // Objects 1 to 3 are the catalog, the page tree and the font. Each page then takes two numbers,
  // the page and its content stream: 4 and 5, then 6 and 7. A new object before the pages has to
  // raise this number.
  const firstPage = 4
  const kids = pages.map((_, page) => `${firstPage + 2 * page} 0 R`)
  return join([
    '<< /Type /Catalog /Pages 2 0 R >>',
    `<< /Type /Pages /Kids [${kids.join(' ')}] /Count ${pages.length} >>`,
    '<< /Type /Font /Subtype /Type1 /BaseFont /Helvetica /Encoding /WinAnsiEncoding >>',
    ...pages.flatMap((content, page) => {
      const stream = draw(content)
      return [
        `<< /Type /Page /Parent 2 0 R /MediaBox [0 0 595 842] /Contents ${firstPage + 2 * page + 1} 0 R` +
          ' /Resources << /Font << /F1 3 0 R >> >> >>',
        `<< /Length ${stream.length} >>\nstream\n${stream}\nendstream`,
      ]
    }),
  ])
}

function wrap(paragraph: string): Line[] {
  const lines = ['']
  for (const word of paragraph.split(' ')) {
    const longer = `${lines.at(-1)} ${word}`.trim()
    // A single word longer than the limit is not broken but gets a line of its own.
    if (longer.length > lineLength) lines.push(word)
    else lines[lines.length - 1] = longer
  }
  // The empty line in front sets paragraphs apart and counts towards the page length.
  return ['', ...lines].map((text) => ({ text, size: 11 }))
}

function draw(lines: Line[]): string {
  const shown = lines.map(({ text, size }) => `/F1 ${size} Tf (${escape(text)}) Tj T*`)
  // Each T* moves down 15.5 points, so the 46th line sits at 770 - 45 * 15.5 = 72.5, still above
  // the page's lower edge.
  return `BT 60 770 Td 15.5 TL\n${shown.join('\n')}\nET`
}

function escape(text: string): string {
  // Unescaped, a parenthesis or backslash would upset the PDF string, which is itself delimited by
  // parentheses.
  return text.replace(/[\\()]/g, '\\$&')
}

/** Numbers the objects and appends the xref table. */
function join(objects: string[]): Buffer {
  let file = '%PDF-1.4\n'
  const places = objects.map((object, index) => {
    // The string length serves as a byte offset. That holds because the latin1 encoding at the end
    // writes exactly one byte per character; with UTF-8 the offsets would drift. The first object
    // starts at 9, right after the header.
    const place = file.length
    file += `${index + 1} 0 obj\n${object}\nendobj\n`
    return `${String(place).padStart(10, '0')} 00000 n \n`
  })
  const table = file.length
  // An xref entry must be exactly 20 bytes long, hence the padding and the space before the line
  // break.
  file += `xref\n0 ${objects.length + 1}\n0000000000 65535 f \n${places.join('')}`
  file += `trailer\n<< /Size ${objects.length + 1} /Root 1 0 R >>\nstartxref\n${table}\n%%EOF\n`
  return Buffer.from(file, 'latin1')
}
