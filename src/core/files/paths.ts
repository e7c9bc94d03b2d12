import { FileError } from './errors'

/** Joins two parts of a path with one "/" between them. */
export function concatenatePaths(left: string | undefined, right: string | undefined): string {
  if (!left || !right) return left || right || ''
  const start = left.endsWith('/') ? left.slice(0, -1) : left
  return `${start}/${removeStartingSlash(right)}`
}

export function removeStartingSlash(path: string): string {
  return path.startsWith('/') ? path.slice(1) : path
}

export function getFileAndDirectoryFromPath(path: string): { directory: string; name: string } {
  const end = path.lastIndexOf('/')
  return { directory: path.slice(0, Math.max(end, 0)), name: path.slice(end + 1) }
}

/**
 * Normalises a relative path. Names come from sites and archives, so ".." is rejected with either
 * separator (path traversal).
 */
export function tidyPath(path: string): string {
  if (path.split(/[/\\]/).includes('..')) {
    throw new FileError(FileError.SECURITY_ERR, 'The path leaves the folder of the application.')
  }
  return path
    .split('/')
    .filter((segment) => segment && segment !== '.')
    .join('/')
}

/** The account in whose folder a file lies, by any form of its path. */
export function siteIdOfPath(path: string): string | undefined {
  return /(?:^|\/)sites\/([^/]+)\//.exec(path)?.[1]
}
