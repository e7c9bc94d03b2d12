/*
 * Builds a ZIP archive of 2000 files of 3000 bytes, spread over 40 folders, and times `extract`
 * for two target folders.
 */
import { writeFileSync, mkdtempSync, mkdirSync } from 'node:fs'
import { zipSync } from 'fflate'
import { extract } from './archive.ts'
import { Files } from './files.ts'
import { Folder } from './folder.ts'
/**
 * `mkdtempSync` makes only the last folder, so `/tmp/gr` must exist beforehand.
 */
const root = mkdtempSync('/tmp/gr/z') + '/'
writeFileSync(root + 'p.zip', zipSync(Object.fromEntries(Array.from({ length: 2000 }, (_, i) => [`d${i % 40}/f${i}.txt`, new Uint8Array(3000).fill(i)]))))
const folder = new Folder(root)
for (const out of ['a', 'b']) { const t = Date.now()
await extract({ archive: 'p.zip', folder: out }, { folder, files: new Files(folder) }, { signal: new AbortController().signal, report() {} } as any)
console.log(Date.now() - t, 'ms') }
