import { readdir } from 'node:fs/promises'
import { basename, dirname, join, sep } from 'node:path'
import { pathToFileURL } from 'node:url'
import { root } from '../scripts/setup.mjs'
import type { Tour } from './index.ts'

export interface Walk {
  /** The folder of its `tour.ts`, such as "settings" or "mod/forum". */
  feature: string
  title: string
  run: Tour[string]
  /** The only window width to run it at, if its `tour.ts` exports one. */
  onlyWidth?: number
  /** The languages to run it in, if its `tour.ts` exports some. */
  languages?: string[]
  /** Whether it also runs in an odd site: its `tour.ts` then names it in `oddly`. */
  runsOddly: boolean
}

/** The walks of the named features, or of all. "forum", "mod/forum" and "mod" all name the forum. */
export async function findWalks(names: string[]): Promise<Walk[]> {
  const source = join(root, 'src')
  const files = (await readdir(source, { recursive: true })).filter(
    (file) => basename(file) === 'tour.ts',
  )
  const walks: Walk[] = []
  for (const file of files.sort()) {
    const folder = dirname(file).replaceAll(sep, '/')
    const feature = folder.replace(/^(addons|core\/components|core)\//, '')
    if (names.length && !names.some((name) => `/${feature}/`.includes(`/${name}/`))) continue
    const {
      default: tour,
      onlyWidth,
      languages,
      oddly = [],
    } = await import(pathToFileURL(join(source, file)).href)
    for (const [title, run] of Object.entries(tour as Tour)) {
      const runsOddly = oddly.includes(title)
      walks.push({ feature, title, run, onlyWidth, languages, runsOddly })
    }
  }
  return walks
}
