export interface DownloadSize {
  /** Bytes; negative when unknown. */
  size: number
  /** False when the size of some file is missing in the sum. */
  total: boolean
}

export interface ListedFile {
  filesize?: number
  filename?: string
  name?: string
}

export function sumFileSizes(files: ListedFile[]): DownloadSize {
  return {
    size: files.reduce((sum, { filesize }) => sum + (filesize ?? 0), 0),
    total: files.every(({ filesize }) => filesize !== undefined && filesize !== null),
  }
}

/** A bare number is a size that may be incomplete; an unknown size makes the sum incomplete. */
export function addDownloadSizes(sizes: (DownloadSize | number)[]): DownloadSize {
  const parts = sizes.map((size) => (typeof size === 'number' ? { size, total: false } : size))
  return {
    size: parts.reduce((sum, { size }) => sum + Math.max(size, 0), 0),
    total: parts.every(({ size, total }) => total && size >= 0),
  }
}
