/*
 * Builds a tiny page with Vite in a temporary folder and reads the notices from the output in
 * memory. The page takes code from one package and a font from another, so that both scripts and
 * assets have to be traced to their packages.
 */
import { mkdir, writeFile } from 'node:fs/promises'
import { dirname } from 'node:path'
import { build, type Rolldown } from 'vite'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../desktop/testing/temporary-folder.ts'
import { notices } from './notices.ts'

/**
 * `painter` has no licence file here, which the failing case relies on. The font has 7,000 bytes,
 * more than Vite's default inline limit of 4,096, so it becomes an asset of its own.
 */
const page = {
  'main.js': `import { paint } from 'painter'; import './main.css'; paint()`,
  'main.css': `@import '@type/face/face.css';`,
  'node_modules/painter/package.json':
    '{ "name": "painter", "version": "1.2.3", "license": "MIT" }',
  'node_modules/painter/index.js': 'export const paint = () => console.log(1)',
  'node_modules/@type/face/package.json':
    '{ "name": "@type/face", "version": "2.0.0", "license": "OFL-1.1" }',
  'node_modules/@type/face/face.css': '@font-face { src: url(face.woff2) }',
  'node_modules/@type/face/face.woff2': 'a font '.repeat(1000),
  'node_modules/@type/face/LICENSE': 'The face is free.',
}

async function buildPage(files: Record<string, string>): Promise<string> {
  const root = await temporaryFolder()
  // Names are appended directly, so `root` has to end with a separator.
  for (const [name, content] of Object.entries(files)) {
    await mkdir(dirname(root + name), { recursive: true })
    await writeFile(root + name, content)
  }
  const { output } = (await build({
    root,
    configFile: false,
    logLevel: 'silent',
    plugins: [notices(root, 'notices.txt', {})],
    build: { write: false, rolldownOptions: { input: `${root}main.js` } },
  })) as Rolldown.RolldownOutput
  const file = output.find(({ fileName }) => fileName === 'notices.txt')
  return String((file as Rolldown.OutputAsset).source)
}

test('the notices hold the licences of bundled code and fonts; without one the build fails', async () => {
  const licence = { 'node_modules/painter/license.md': 'Paint freely.' }
  const text = await buildPage({ ...page, ...licence })
  expect(text.split(/\n-+\n\n/)).toEqual([
    '@type/face 2.0.0 (OFL-1.1)\n\nThe face is free.\n',
    'painter 1.2.3 (MIT)\n\nPaint freely.\n',
  ])
  // Without the added file `describe` throws, and the error names the package.
  await expect(buildPage(page)).rejects.toThrow('painter')
})
