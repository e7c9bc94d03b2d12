/*
 * Ties each desktop measurement to a limit in its own unit: durations are ratios to a baseline, so
 * 1.3 means 30 % longer, while heap growth is in absolute megabytes.
 */
import type { Benchmarks } from '../index.ts'
import { compareDownloads, measureDownloadMemory } from './downloads.ts'
import { compareStartUp } from './start-up.ts'
import { compareUploads, measureUploadMemory } from './uploads.ts'

/**
 * The closing `satisfies` gives `bench` its type in the arrow functions and still keeps the exact
 * keys in the exported type.
 */
export default {
  'start-up to a signed-in user’s courses': {
    limit: 1.3,
    unit: 'times an empty page in the same shell',
    measure: (bench) => compareStartUp(bench, 'program'),
  },
  'the same from the launch of the program’s browser': {
    // What the page adds is spread over loading, compiling, storage and drawing in a cold browser.
    limit: 1.8,
    unit: 'times an empty page in the same shell',
    // Counting from a later start drops time common to both sides, which raises the ratio: 1.3 to
    // 1.0 becomes 0.8 to 0.5, or 1.6.
    measure: (bench) => compareStartUp(bench, 'browser'),
  },
  'a 200 MB download on the desktop': {
    limit: 1.3,
    unit: 'times as long as a bare fetch',
    measure: compareDownloads,
  },
  'the page’s heap during that download': {
    limit: 50,
    unit: 'MB more',
    measure: measureDownloadMemory,
  },
  'a 200 MB upload on the desktop, from its copy in the temporary folder': {
    limit: 1.3,
    unit: 'times as long as a bare fetch',
    measure: compareUploads,
  },
  'the page’s heap while picking and uploading that file': {
    limit: 50,
    unit: 'MB more',
    measure: measureUploadMemory,
  },
} satisfies Benchmarks
