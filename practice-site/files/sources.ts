/*
 * Turns the description of a file's source into readable content. Sizes, base64 and text are
 * converted on each call, while PDFs, zipped folders and assets are made once and kept in a map
 * for the life of the process. The made files are reproducible, so that their hashes stay the same
 * from run to run.
 */
import { createHash } from 'node:crypto'
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { zipSync } from 'fflate'
import { contentOf, type Content } from '../http/answer.ts'
import { makePdf } from './pdf.ts'
import { Refusal } from '../refusal.ts'
import type { FileSource } from '../state.ts'

const folder = fileURLToPath(new URL('..', import.meta.url))

const kept = new Map<string, Content>()

/** The bytes of a stored file. */
export function openSource(source: FileSource): Content {
  // A bare size needs no stored bytes; they are computed when a range is read.
  if ('size' in source) return madeUp(source.size)
  if ('base64' in source) return contentOf(Buffer.from(source.base64, 'base64'))
  if ('text' in source) return contentOf(Buffer.from(source.text))
  // Sources with equal JSON share one content. Changes to the files on disk therefore do not show
  // after the first opening.
  const key = JSON.stringify(source)
  const content = kept.get(key) ?? contentOf(make(source))
  kept.set(key, content)
  return content
}

export function sha256(source: FileSource): string {
  // The read function is detached from its object here, so an implementation must not rely on
  // "this".
  const { size, read } = openSource(source)
  return createHash('sha256').update(read(0, size)).digest('hex')
}

function make(
  source: Exclude<FileSource, { size: number } | { base64: string } | { text: string }>,
) {
  if ('pdf' in source) return makePdf(source.pdf)
  if ('packed' in source) {
    const from = join(folder, checked(source.packed))
    return source.isLegacy ? unmarkNames(pack(from, toLegacy)) : pack(from)
  }
  return readFileSync(join(folder, 'assets', checked(source.asset)))
}

/** Names can be set through the control API, so guard against path traversal. */
function checked(name: string): string {
  // Every segment has to start with a word character, so "notes/a.html" passes, while "../a", "/a"
  // and "a//b" are refused.
  if (/^\w[\w.-]*(\/\w[\w.-]*)*$/.test(name)) return name
  throw new Refusal('invalidfile', `The practice site has no file "${name}".`, 404)
}

/** A zip file of a folder; the same files always give the same bytes. */
function pack(from: string, convert = (_: string, content: Buffer) => content): Uint8Array {
  // Sorting and the fixed modification time both serve the reproducible bytes: directory order and
  // file dates can differ between machines.
  const files = readdirSync(from, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map((entry) => join(entry.parentPath, entry.name))
    .sort()
  const entries = files.map((file) => [
    file.slice(from.length + 1).replaceAll('\\', '/'),
    new Uint8Array(convert(file, readFileSync(file))),
  ])
  return zipSync(Object.fromEntries(entries), { mtime: '2020-01-01' })
}

function toLegacy(file: string, content: Buffer): Buffer {
  // Re-encodes just the text files, so that "é" shrinks from two bytes to one; images and other
  // files pass unchanged.
  return /\.(html|js)$/.test(file) ? Buffer.from(content.toString(), 'latin1') : content
}

/** Clears the flag that declares an entry's name as UTF-8, in its headers. */
function unmarkNames(zip: Uint8Array): Uint8Array {
  // Works on a copy, so the zip passed in is not altered.
  const bytes = Buffer.from(zip)
  // The flags field lies at offset 8 in a central directory header and at offset 6 in a local file
  // header. Both have to agree about the name.
  for (const [signature, flags] of [
    ['PK\x01\x02', 8],
    ['PK\x03\x04', 6],
  ] as const) {
    for (let at = bytes.indexOf(signature); at >= 0; at = bytes.indexOf(signature, at + 4)) {
      // The UTF-8 flag is bit 11 of a little-endian 16-bit field, which makes it bit 3, value 8,
      // of the second byte.
      bytes[at + flags + 1] &= ~8
    }
  }
  return bytes
}

/** One mebibyte, repeated as often as a file needs. */
const pattern = Buffer.from(
  Uint32Array.from({ length: 256 * 1024 }, (_, index) => Math.imul(index + 1, 2654435761)).buffer,
)

/** Deterministic pseudo-random bytes. */
function madeUp(size: number): Content {
  return {
    size,
    // A byte depends on nothing but its position in the file, so overlapping or repeated range
    // reads agree with each other.
    read(start, end) {
      const bytes = Buffer.allocUnsafe(end - start)
      // Fills the whole buffer, which allocUnsafe leaves with arbitrary contents. Reading 20 bytes
      // from 1048570 copies 6 up to the end of the pattern and then 14 from its start.
      for (let at = 0; at < bytes.length;) {
        at += pattern.copy(bytes, at, (start + at) % pattern.length)
      }
      return bytes
    },
  }
}
