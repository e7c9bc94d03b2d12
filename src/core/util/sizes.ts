export interface DownloadSize {
  /** Bytes; negative when unknown. */
  size: number
  /** Whether the sum is complete: false when the size of some file is missing. */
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

/** Adds up download sizes. A bare number may be incomplete; an unknown size makes the sum incomplete. */
export function addDownloadSizes(sizes: (DownloadSize | number)[]): DownloadSize {
  const parts = sizes.map((size) => (typeof size === 'number' ? { size, total: false } : size))
  return {
    size: parts.reduce((sum, { size }) => sum + Math.max(size, 0), 0),
    total: parts.every(({ size, total }) => total && size >= 0),
  }
}
