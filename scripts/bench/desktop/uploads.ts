import { spawn } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import { once } from 'node:events'
import { createReadStream } from 'node:fs'
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { compareTimes, type Bench } from '../index.ts'
import { measureHeapGrowth, megabyte, openServicePage } from './service-page.ts'

const size = 200 * megabyte

/** Discards what it gets. The practice site would keep the file in memory and be the bottleneck. */
const sinkServer = `
  const server = require('node:http').createServer((request, response) => {
    let bytes = 0
    request.on('data', (chunk) => (bytes += chunk.length))
    request.on('end', () => response.end(JSON.stringify([{ itemid: 1, bytes }])))
  })
  server.listen(0, '127.0.0.1', () => console.log(server.address().port))`

/** What `prepareUpload` of the page resolves with. */
interface Uploader {
  /** Copies the file input's file to the temporary folder, as a picker does. */
  pick(): Promise<void>
  upload(): Promise<{ bytes: number }>
}

/**
 * The upload of a picked file through the desktop program, against a bare fetch of a file stream. The
 * copy into the temporary folder, made once when the file is picked, is not timed.
 */
export async function compareUploads(bench: Bench): Promise<number> {
  const { pick, upload, path, sinkUrl } = await prepare(bench)
  const bare = async () => {
    const headers = { 'content-length': String(size) }
    const request = { method: 'POST', headers, body: createReadStream(path), duplex: 'half' }
    await (await fetch(sinkUrl, request as unknown as RequestInit)).text()
  }
  await pick()
  return compareTimes(upload, bare, 7)
}

/** The peak growth of the page's heap from picking that file to the end of its upload. */
export async function measureUploadMemory(bench: Bench): Promise<number> {
  const { pick, upload, page } = await prepare(bench)
  return measureHeapGrowth(page, () => pick().then(upload))
}

async function prepare(bench: Bench) {
  const path = join(await bench.temporaryFolder(), 'lecture.mp4')
  await writeFile(path, randomBytes(size))
  const sinkUrl = await startSink(bench)
  const { url } = (await bench.startPracticeServer()).open('oakfield')
  const login = { username: 'student', password: 'practice', service: 'kelvra_mobile_app' }
  const body = new URLSearchParams(login)
  const answer = await fetch(`${url}/login/token.php`, { method: 'POST', body })
  const { token } = (await answer.json()) as { token: string }

  const page = await openServicePage(bench)
  const input = JSON.stringify([url, token, sinkUrl])
  const uploader = await page.evaluateHandle<Uploader>(`prepareUpload(...${input})`)
  await page.setInputFiles('input', path)
  const pick = () => uploader.evaluate((uploader) => uploader.pick())
  const upload = async () => {
    const { bytes } = await uploader.evaluate((uploader) => uploader.upload())
    if (bytes < size) throw new Error(`Only ${bytes} bytes arrived.`)
  }
  return { page, pick, upload, path, sinkUrl }
}

/** In a process of its own, so that receiving does not slow the upload's event loop. */
async function startSink(bench: Bench): Promise<string> {
  const sink = spawn(process.execPath, ['-e', sinkServer], { stdio: ['ignore', 'pipe', 'inherit'] })
  bench.onEnd(() => sink.kill())
  const [port] = await once(sink.stdout, 'data')
  return `http://127.0.0.1:${parseInt(port)}`
}
