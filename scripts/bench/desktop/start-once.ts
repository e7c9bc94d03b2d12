import { startHeadless } from '../../../desktop/testing/program.ts'

// Starts the desktop program on a page, prints the time at which a selector first has text, and quits.

const [pageFolder, selector] = process.argv.slice(2)
const program = await startHeadless({ pageFolder })
if (!program) throw new Error('The desktop program runs already.')
try {
  const shown = await program.page.waitForFunction(
    (selector) => document.querySelector(selector)?.textContent && Date.now(),
    selector,
  )
  console.log(String(await shown.jsonValue()))
} finally {
  await program.close()
}
