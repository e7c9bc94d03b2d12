/*
 * Builds the page that introduces the sites and lets a person disturb them by hand. Each site gets
 * a section with its accounts and a row of buttons; a button carries its control command and JSON
 * in data attributes, and the script in the page posts them. The effects thus go through the same
 * control API that tests can use.
 */
import { answer, type Answer } from './answer.ts'
import { password } from '../content/people.ts'
import { html, raw, type Markup } from '../html.ts'
import type { PracticeSite } from '../site.ts'

/** Lists the sites and their accounts, with buttons that inject faults. */
export function startPage(sites: PracticeSite[]): Answer {
  // Needs at least one site, since the first lends its stylesheet. The sections are `Markup` and
  // are inserted as they are, while plain values such as the password are escaped.
  const page = html`
    <!doctype html>
    <html lang="en">
      <head>
        <meta charset="utf-8" />
        <meta name="viewport" content="width=device-width, initial-scale=1" />
        <title>Practice sites</title>
        <link rel="stylesheet" href="${sites[0].url}/theme/site.css" />
      </head>
      <body>
        <header><a class="home" href="/">Practice sites</a></header>
        <main>
          <h1>Sites to try the application with</h1>
          <p>
            Type a site's address into the application. Everybody's password:
            <b>${password}</b>
          </p>
          ${sites.map(describe)}
        </main>
        ${raw(`<script>${script}</script>`)}
      </body>
    </html>
  `
  return answer('text/html; charset=utf-8', page.text)
}

/**
 * Deleted and extra accounts are left out. The button addresses contain the site's own URL, so a
 * fault is added to that site and leaves the others alone.
 */
const describe = ({ url, state }: PracticeSite): Markup => html`
  <section>
    <h2>${state.settings.sitename}</h2>
    <p>
      <a href="${url}/">${url}</a>
      ·
      <a href="${url}/mail">letters to new users</a>
    </p>
    <table>
      ${state.users
        .filter(({ isDeleted, isExtra }) => !isDeleted && !isExtra)
        .map(
          (user) => html`
            <tr>
              <th>${user.username}</th>
              <td>${user.firstname} ${user.lastname}</td>
              <td class="quiet">${remark(user)}</td>
            </tr>
          `,
        )}
    </table>
    <h3>Let things go wrong</h3>
    <div class="buttons">
      ${mishaps.map(
        ([label, command, sent]) => html`
          <button
            class="quiet"
            data-address="${url}/control/${command}"
            data-sent="${sent === undefined ? '' : JSON.stringify(sent)}"
          >
            ${label}
          </button>
        `,
      )}
    </div>
    <span role="status"></span>
  </section>
`

/**
 * The first obstacle wins: someone who must change the password and has not agreed to the policy
 * either is shown with the password alone.
 */
function remark(user: PracticeSite['state']['users'][number]): string {
  if (user.mustChangePassword) return 'has to change the password first'
  if (user.isIncomplete) return 'has to complete the profile first'
  if (!user.hasAgreed) return 'has not agreed to the site policy'
  return user.confirmation ? 'has not confirmed the account yet' : ''
}

/**
 * The command is a key of `commands` in `control.ts`, and the third element is its JSON body.
 * Faults without `times` last until they are cleared, and they add up: slow files and a delay of 3
 * seconds can apply together. The 429 has `times: 1` and is used up by one matching request. In a
 * `change`, null deletes the setting, which ends the maintenance.
 */
const mishaps: [label: string, command: string, sent?: object][] = [
  ['Every answer takes 3 seconds', 'fault', { delay: 3000 }],
  ['Slow files', 'fault', { on: 'pluginfile.php', speed: 50_000 }],
  ['Files that hang', 'fault', { on: 'pluginfile.php', silent: true }],
  ['Missing files', 'fault', { on: 'pluginfile.php', status: 404 }],
  ['Broken connections', 'fault', { cut: true }],
  ['Too many requests, once', 'fault', { on: 'server.php', status: 429, retryAfter: 5, times: 1 }],
  ['Maintenance', 'change', { settings: { maintenance: 'We are back at noon.' } }],
  ['Maintenance is over', 'change', { settings: { maintenance: null } }],
  ['Sign everybody out', 'expire-tokens'],
  ['All well again', 'clear-faults'],
  ['Reset', 'reset'],
]

/**
 * Inserted with `raw`, because browsers do not decode entities inside a script element and escaped
 * quotes would break the code. The JSON in `data-sent` is escaped, by contrast; the browser
 * decodes attributes, so `dataset` returns the original text.
 */
const script = `
for (const button of document.querySelectorAll('button')) {
  button.onclick = async () => {
    const { address, sent } = button.dataset
    const { ok } = await fetch(address, { method: 'POST', body: sent })
    const status = button.closest('section').querySelector('[role=status]')
    status.textContent = ok ? 'Done: ' + button.textContent.trim() : 'That did not work.'
  }
}`
