import { rm } from 'node:fs/promises'
import { availableParallelism } from 'node:os'
import { join, relative } from 'node:path'
import { parseArgs, stripVTControlCharacters } from 'node:util'
import type { Browser } from 'playwright-core'
import configuration from '../config.json' with { type: 'json' }
import { PracticeServer } from '../practice-site/http/server.ts'
import { root } from '../scripts/setup.mjs'
import { launchBrowser, openPage } from './browser.ts'
import { deferPrecache, muteDebugLog } from './in-page.ts'
import { Inspector } from './inspector.ts'
import { forceLanguage, loadTranslations } from './languages.ts'
import { BuiltPages } from './pages.ts'
import { Visitor } from './visitor.ts'
import { findWalks, type Walk } from './walks.ts'

const { values: options, positionals: features } = parseArgs({
  allowPositionals: true,
  options: {
    /** Without it, only stops with findings get a screenshot. */
    screenshots: { type: 'boolean', default: false },
    /** Only the walks whose title contains this. */
    walk: { type: 'string', default: '' },
    width: { type: 'string', multiple: true, default: ['400', '1200'] },
    /** Codes such as "de", or "all". */
    language: { type: 'string', multiple: true },
    /** Runs all walks in an odd site only, whose answers are as unusual as those of real sites may be. */
    odd: { type: 'boolean', default: false },
    /** How many walks run at once. Each keeps a little more than one core busy. */
    jobs: { type: 'string', default: String(Math.ceil(availableParallelism() * 0.75)) },
  },
})

const folderOf = ({ feature }: Walk) => join(root, 'screenshots', feature.replaceAll('/', '-'))

const walks = (await findWalks(features)).filter(({ title }) => title.includes(options.walk))
if (!walks.length) throw new Error(`No tour.ts has a walk for: ${process.argv.slice(2).join(' ')}`)
if (options.screenshots && !options.walk) {
  for (const walk of walks) await rm(folderOf(walk), { recursive: true, force: true })
}

const widthsOf = ({ onlyWidth }: Walk) => (onlyWidth ? [onlyWidth] : options.width.map(Number))
const chosenLanguages = options.language?.includes('all')
  ? Object.keys(configuration.languages)
  : options.language
const languagesOf = ({ languages = ['en'] }: Walk) => chosenLanguages ?? languages
const queue = walks.flatMap((walk) => [
  ...languagesOf(walk).flatMap((language) =>
    widthsOf(walk).map((width) => ({ walk, width, language, isOdd: options.odd })),
  ),
  ...(walk.runsOddly && !options.odd ? [{ walk, width: 400, language: 'en', isOdd: true }] : []),
])
const totals = { stops: 0, findings: 0 }
const pages = new BuiltPages()
try {
  // Builds up front, so that a broken build is reported once and not by every walk.
  await pages.url('index.html')
  await Promise.all(Array.from({ length: Number(options.jobs) }, runJob))
} finally {
  await pages.close()
}
console.log(`\n${totals.stops} stops checked, ${totals.findings} findings.`)
if (options.screenshots) console.log('The screenshots are in screenshots/.')
process.exitCode = totals.findings ? 1 : 0

/** Each job has a browser of its own, because all contexts of one share its main thread. */
async function runJob(): Promise<void> {
  if (!queue.length) return
  const browser = await launchBrowser()
  await drainQueue(browser).finally(() => browser.close())
}

async function drainQueue(browser: Browser): Promise<void> {
  for (let next = queue.shift(); next; next = queue.shift()) {
    const { walk, width, language, isOdd } = next
    const started = Date.now()
    const { stops, findings } = await runWalk(browser, next)
    const seconds = ((Date.now() - started) / 1000).toFixed(0)
    const verdict = findings.length ? 'FAIL' : 'ok  '
    const where = [language !== 'en' && language, isOdd && 'odd site', `${width} px`]
    console.log(
      `${verdict} ${walk.feature}: ${walk.title}, ${where.filter(Boolean).join(', ')} (${seconds} s)`,
    )
    for (const finding of findings) console.log(`       ${finding}`)
    totals.stops += stops
    totals.findings += findings.length
  }
}

async function runWalk(
  browser: Browser,
  { walk, width, language, isOdd }: (typeof queue)[number],
): Promise<Inspector> {
  const server = new PracticeServer()
  await server.start()
  const page = await openPage(browser, width)
  for (const script of [deferPrecache, muteDebugLog]) await page.addInitScript(script)
  if (language !== 'en') await forceLanguage(page, language)
  const folder = join(folderOf(walk), language === 'en' ? '' : language, isOdd ? 'odd' : '')
  const screenshots = { folder, atEveryStop: options.screenshots }
  const inspector = new Inspector(page, width, screenshots)
  // An odd site turns some requests away for a moment.
  if (isOdd) inspector.errors.expect(/status of 429/)
  try {
    const translate = await loadTranslations(language)
    await walk.run(new Visitor(inspector, pages, server, translate, isOdd ? 'odd' : 'college'))
  } catch (error) {
    const path = await inspector.capture(`stuck ${walk.title}`).catch(() => undefined)
    const hint = path ? `, see ${relative(root, path)}` : ''
    inspector.findings.push(`stuck: ${describe(error)}${hint}`)
  }
  inspector.findings.push(...inspector.errors.take())
  await page.context().close()
  await server.close()
  return inspector
}

/** The start of the message, and the line of the `tour.ts` that led to it. */
function describe(error: unknown): string {
  if (!(error instanceof Error)) return String(error)
  const message = stripVTControlCharacters(error.message).split('\n').slice(0, 12).join('\n       ')
  return `${message} ${error.stack?.match(/src[\\/]\S*tour\.ts:\d+/)?.[0] ?? ''}`
}
