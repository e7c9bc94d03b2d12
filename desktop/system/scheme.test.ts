/*
 * Checks the text of a desktop entry, above all the two layers of escaping in `Exec`.
 */
import { expect, test } from 'vitest'
import { desktopEntry } from './scheme.ts'

test('a path with any letters survives the command line of a desktop entry, a plain one without quotes', () => {
  const command = ['/usr/bin/node', '/home/ann/100% "my" $HOME/start.mjs']
  const entry = desktopEntry('Kelvra\nDesktop', 'variruzududa', { command, icon: '/logo.svg' })
  // `"` becomes `\"` as an argument, then `\\"` as an entry string; `%` is doubled.
  expect(entry).toContain(
    String.raw`Exec=/usr/bin/node "/home/ann/100%% \\"my\\" \\$HOME/start.mjs" %u`,
  )
  expect(entry).toContain('Name=Kelvra Desktop\n')
  expect(entry).toContain('MimeType=x-scheme-handler/variruzududa;')
})
