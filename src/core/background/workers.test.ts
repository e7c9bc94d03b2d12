/*
 * Starts real workers from scripts held in blob URLs and checks how `WebWorkers` pairs answers
 * with requests and when it lets go of a worker.
 */
import { expect, test } from 'vitest'
import { makeMachine, startOn } from '@/testing/machine'

/**
 * Each call gives a new URL, so two scripts count as different paths.
 */
const script = (code: string) => URL.createObjectURL(new Blob([code], { type: 'text/javascript' }))

/** Answers each request with what it asked for, after telling of progress. */
const echo = script(`onmessage = ({ data: { workerId, say } }) => {
  if (say === 'fail') throw new Error('broken')
  postMessage({ workerId, notify: true, done: 1 })
  postMessage({ workerId, say })
}`)

test('each request to a worker gets its own answer, after its progress', async () => {
  const { $qxWebWorkers: workers } = startOn(makeMachine())
  const progress: unknown[] = []
  const first = workers.startWorker('echo', echo, { say: 'a' })
  first.onProgress(({ done }) => progress.push(done))
  // The two equal requests share a `workerId`, so each message must settle just one of them or the
  // second would take the first one's answer.
  const others = ['b', 'b'].map((say) => workers.startWorker('echo', echo, { say }))
  expect(await Promise.all([first, ...others])).toEqual([{ say: 'a' }, { say: 'b' }, { say: 'b' }])
  expect(progress).toEqual([1])
})

test('a name keeps its script until the worker fails', async () => {
  const { $qxWebWorkers: workers } = startOn(makeMachine())
  // Spreads `data` to send the `workerId` back; without it the request would never settle.
  const other = script(`onmessage = ({ data }) => postMessage({ ...data, say: 'other' })`)
  await workers.startWorker('echo', echo, { say: 'a' })
  await expect(workers.startWorker('echo', other, { say: 'a' })).rejects.toBeUndefined()
  // The thrown error ends the worker and frees its name, so the next call can start `other`.
  await expect(workers.startWorker('echo', echo, { say: 'fail' })).rejects.toBeUndefined()
  expect(await workers.startWorker('echo', other, { say: 'a' })).toEqual({ say: 'other' })
})
