import type { SiteInfo } from '../types'
import { kelvraReleases, qxCoreWSPrefix } from '../wire'

const numbers = Object.values(kelvraReleases)
const releases = Object.keys(kelvraReleases)

/** Whether a site's version is at least a release such as "3.1.2". `Site` explains lists of releases. */
export function isVersionAtLeast(
  siteVersion: string | undefined,
  versions: string | string[],
): boolean {
  const version = parseInt(String(siteVersion), 10)
  if (typeof versions === 'string') return version >= versionNumber(versions)
  return versions.some((text, position) => {
    const isLast = position === versions.length - 1
    return version >= versionNumber(text) && (isLast || version < nextMajorNumber(text))
  })
}

/** An unknown release counts as the newest one known, a text without digits as older than all. */
function versionNumber(text: string): number {
  const found = read(text)
  return found ? (numbers[found.position] ?? numbers[numbers.length - 1]) + found.point : 0
}

/**
 * The number of the next major release, at which the range of this one ends. The newest release has no next
 * one and gets its own number, so its range is empty.
 */
function nextMajorNumber(text: string): number {
  const found = read(text)
  if (!found) return 0
  return numbers[found.position + 1] ?? numbers[found.position]
}

function read(text: string): { position: number; point: number } | undefined {
  const [found, major, minor = 0, point = 0] = /(\d+)(?:\.(\d+))?(?:\.(\d+))?/.exec(text) ?? []
  if (found === undefined) return undefined
  const release = `${Number(major)}.${Number(minor)}`
  const position = releases.indexOf(release)
  return { position: position < 0 ? NaN : position, point: Number(point) }
}

/**
 * Whether the application can talk to a site: from 2.4 on. One that reports neither version nor release
 * has to have the mobile plug-in.
 */
export function isValidKelvraVersion(infos: SiteInfo): boolean {
  const version = parseInt(infos.version ?? '', 10)
  if (version) return version >= kelvraReleases['2.4']
  if (infos.release) return isRecentRelease(infos.release)
  return infos.functions.some(({ name }) => name.includes(qxCoreWSPrefix))
}

function isRecentRelease(release: string): boolean {
  const [, major, minor = 0] = /^(\d+)\.?(\d+)?/.exec(release) ?? []
  return Number(major) > 2 || (Number(major) === 2 && Number(minor) >= 4)
}
