/*
 * Times the download of a 200 MB file through the desktop program's services page against a bare
 * fetch written to disk, and measures how far the page's heap grows during such a download. Both
 * measurements start with `prepare`, which spawns the practice site, opens the page, and then logs
 * in to get a token and the file's address. What it returns steers an object that lives in the
 * page, by way of a handle.
 */
import { spawn } from 'node:child_process'
import { createHash } from 'node:crypto'
import { createReadStream, createWriteStream } from 'node:fs'
import { join } from 'node:path'
import { Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import type { ReadableStream } from 'node:stream/web'
import { setTimeout as wait } from 'node:timers/promises'
import type { SiteState } from '../../../practice-site/state.ts'
import { root } from '../../setup.mjs'
import { compareTimes, type Bench } from '../index.ts'
import { measureHeapGrowth, openServicePage } from './service-page.ts'

/**
 * The spawned site gets its port from this address, here 8199, so both sides change together.
 */
const siteUrl = 'http://127.0.0.1:8199/oakfield'

/** What `prepareDownload` of the page resolves with. */
interface Downloader {
  download(): Promise<void>
  /** The SHA-256 digest of the downloaded file. */
  digest(): Promise<string>
}

/** The practice site's largest file through the desktop program's file pool, against a bare fetch. */
export async function compareDownloads(bench: Bench): Promise<number> {
  const { download, digest, url } = await prepare(bench)
  const target = join(await bench.temporaryFolder(), 'bare')
  const bare = async () => {
    const { body } = await fetch(url)
    await pipeline(Readable.fromWeb(body as ReadableStream), createWriteStream(target))
  }
  const ratio = await compareTimes(download, bare, 7)
  // Each bare turn overwrites `target`, so this hashes the copy that the last one left; it can
  // only run after the timing.
  const hash = createHash('sha256')
  await pipeline(createReadStream(target), hash)
  if ((await digest()) !== hash.digest('hex')) throw new Error('The pool has other bytes.')
  return ratio
}

/** The peak growth of the page's heap during that download, in megabytes. */
export async function measureDownloadMemory(bench: Bench): Promise<number> {
  const { download, page } = await prepare(bench)
  return measureHeapGrowth(page, download)
}

async function prepare(bench: Bench) {
  // Returns before the site listens. The first request to it is in `post`, which retries until it
  // answers.
  startPracticeSite(bench)
  const page = await openServicePage(bench)
  const { token, fileUrl } = await findLargestFile()
  // JSON doubles as source text here: the array is spread into the arguments of a call that the
  // page evaluates.
  const input = JSON.stringify([siteUrl, token, fileUrl])
  const downloader = await page.evaluateHandle<Downloader>(`prepareDownload(...${input})`)
  const download = () => downloader.evaluate((downloader) => downloader.download())
  const digest = () => downloader.evaluate((downloader) => downloader.digest())
  return { page, download, digest, url: `${fileUrl}?token=${token}` }
}

/** In a process of its own, so that serving the file does not slow the download's event loop. */
function startPracticeSite(bench: Bench) {
  const site = spawn(process.execPath, ['--import', 'tsx', 'practice-site/main.ts'], {
    cwd: root,
    env: { ...process.env, PRACTICE_PORT: new URL(siteUrl).port },
    stdio: ['ignore', 'ignore', 'inherit'],
  })
  const exited = new Promise((resolve) => site.on('exit', resolve))
  // `kill` returns false when no signal could be sent, as with a process that is gone; otherwise
  // the callback returns the promise of its exit.
  bench.onEnd(() => site.kill() && exited)
}

async function findLargestFile() {
  const { files } = await post<SiteState>('/control/state')
  const file = files.find(({ name }) => name.includes('200 MB'))
  if (!file) throw new Error('The practice site has no 200 MB file.')
  const login = { username: 'student', password: 'practice', service: 'kelvra_mobile_app' }
  const { token } = await post<{ token: string }>('/login/token.php', new URLSearchParams(login))
  const path = file.area + file.path + encodeURI(file.name)
  return { token, fileUrl: `${siteUrl}/webservice/pluginfile.php${path}` }
}

/** Retries while the site is starting. */
async function post<T>(path: string, body?: URLSearchParams, attempts = 300): Promise<T> {
  try {
    return await (await fetch(siteUrl + path, { method: 'POST', body })).json()
  } catch (error) {
    // With 300 attempts of 100 ms between them, the last error surfaces after about 30 seconds. An
    // answer that is not JSON is retried as well, but an HTTP error status with a JSON body is
    // not.
    if (!attempts) throw error
    await wait(100)
    return post(path, body, attempts - 1)
  }
}
