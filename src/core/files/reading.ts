/*
 * Reads a blob through `FileReader` into the result format asked for, and builds files whose type
 * follows from their name.
 */
import { getFileExtension, getMimeType } from './mime'

/** The result formats of `FileReader`. */
export const readFormats = { text: 0, dataUrl: 1, binaryString: 2, arrayBuffer: 3 } as const

type BinaryFormat = typeof readFormats.arrayBuffer

const readers = {
  [readFormats.text]: 'readAsText',
  [readFormats.dataUrl]: 'readAsDataURL',
  [readFormats.binaryString]: 'readAsBinaryString',
  [readFormats.arrayBuffer]: 'readAsArrayBuffer',
} as const

/**
 * The overloads tie the result type to the format: 3 gives an `ArrayBuffer`, while other numbers,
 * or none, are typed as a string.
 */
export function readFileData(file: Blob, format: BinaryFormat): Promise<ArrayBuffer>
export function readFileData(file: Blob, format?: number): Promise<string>
export function readFileData(file: Blob, format = 0): Promise<string | ArrayBuffer> {
  return new Promise((resolve, reject) => {
    const reader = new FileReader()
    // Only a null result becomes an empty string; an empty buffer passes through.
    reader.onload = () => resolve(reader.result ?? '')
    reader.onerror = () => reject(reader.error)
    // A number that is not in the table, such as 7, finds no method name and is read as text.
    reader[readers[format as BinaryFormat] ?? 'readAsText'](file)
  })
}

/** A `File` whose MIME type is derived from its name. */
export function makeFile(name: string, data: Blob | ArrayBuffer, lastModified: number): File {
  const type = getMimeType(getFileExtension(name)) ?? ''
  return new File([data], name, { type, lastModified })
}
