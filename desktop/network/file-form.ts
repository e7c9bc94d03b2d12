/*
 * Frames one file as a form whose exact size is known before any byte of the file is read:
 * everything before and after the file is built up front, and the file is streamed between them.
 */
import { randomUUID } from 'node:crypto'
import type { Bytes } from '../server/calls.ts'

interface FormFile {
  /** The form field's name. */
  field: string
  name: string
  type: string
  /** Bytes. */
  size: number
  read(): Bytes
}

/** A streamed multipart/form-data body: the text fields, then one file. */
export function makeFileForm(fields: Record<string, string>, file: FormFile) {
  const boundary = `----${randomUUID()}`
  const texts = Object.entries(fields).map(([name, value]) => `${describe(name)}\r\n\r\n${value}`)
  const head = `${describe(file.field, file.name)}\r\nContent-Type: ${file.type}\r\n\r\n`
  const parts = [...texts, head].map((part) => `--${boundary}\r\n${part}`)
  // Measured as bytes, since a non-ASCII name or value takes more bytes than it has characters.
  const before = Buffer.from(parts.join('\r\n'))
  const after = Buffer.from(`\r\n--${boundary}--\r\n`)
  return {
    type: `multipart/form-data; boundary=${boundary}`,
    size: before.length + file.size + after.length,
    async *read(): Bytes {
      yield before
      yield* file.read()
      yield after
    },
  }
}

function describe(field: string, fileName?: string): string {
  const file = fileName === undefined ? '' : `; filename="${quote(fileName)}"`
  return `Content-Disposition: form-data; name="${quote(field)}"${file}`
}

function quote(name: string): string {
  // Any of these would end the quoted value or the header early; `a"b` becomes `a%22b`.
  return name.replace(/["\r\n]/g, encodeURIComponent)
}
