/*
 * Plays the tool at the other end of a launch and answers with a small welcome page. It finds the
 * launch by its nonce, compares the signature, checks use and age, and only then marks it as used.
 */
import { answer } from '../../http/answer.ts'
import { html } from '../../html.ts'
import { Refusal } from '../../refusal.ts'
import { field } from '../../http/request.ts'
import type { Handler } from '../../http/route.ts'

/** Seconds for which a signed launch is valid. */
const launchLifetime = 300

/** Somebody else's tool. It takes each signed launch once. */
export const externalTool: Handler = ({ state }, request) => {
  const launch = state.toolLaunches.find(({ nonce }) => nonce === field(request, 'oauth_nonce'))
  if (launch?.signature !== field(request, 'oauth_signature')) {
    throw new Refusal('invalidsignature', 'The launch is not signed.')
  }
  // The clock gives milliseconds, the launch seconds. One signed at 1000 is accepted up to 1300.
  if (launch.isUsed || Date.now() / 1000 > launch.time + launchLifetime) {
    throw new Refusal('invalidnonce', 'The launch was used before, or has expired.')
  }
  // Comes after the checks, so a refused request does not use the launch up.
  launch.isUsed = true
  const title = field(request, 'resource_link_title')
  const page = html`
    <!doctype html>
    <title>${title}</title>
    <link rel="icon" href="data:," />
    <body style="font: 18px/1.6 system-ui; margin: 2rem">
      <h1>${title}</h1>
      <p>Welcome, ${field(request, 'lis_person_name_full')}. Today the pond is 14 °C warm.</p>
    </body>
  `
  return answer('text/html; charset=utf-8', page.text)
}
