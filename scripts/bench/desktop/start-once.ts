import { chromium } from 'playwright-core'
import { startHeadless } from '../../../desktop/testing/program.ts'

// Starts the desktop program on a page, prints when its browser was launched and when a selector first had
// text, and quits.

let browser = 0
const launch = chromium.launchPersistentContext
chromium.launchPersistentContext = (...params) => {
  browser = Date.now()
  return launch.apply(chromium, params)
}

const [pageFolder, selector] = process.argv.slice(2)
const program = await startHeadless({ pageFolder })
if (!program) throw new Error('The desktop program runs already.')
try {
  const shown = await program.page.waitForFunction(
    (selector) => document.querySelector(selector)?.textContent && Date.now(),
    selector,
  )
  console.log(JSON.stringify({ browser, shown: await shown.jsonValue() }))
} finally {
  await program.close()
}
