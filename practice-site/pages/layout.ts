/*
 * Wraps content in the frame that the site's pages share: head, header with account links, and
 * heading. Handlers pass a title and markup to `page`, which turns the finished document into an
 * answer; `refusalPage` does the same for an error, with the status that the refusal carries.
 */
import { answer, type Answer } from '../http/answer.ts'
import { html, type Markup } from '../html.ts'
import type { Refusal } from '../refusal.ts'
import type { PracticeSite } from '../site.ts'
import type { User } from '../state.ts'

interface Page {
  title: string
  content: Markup
  /**
   * Without a user the header shows the link to sign in.
   */
  user?: User
  status?: number
}

/** A page of the site as a browser shows it. */
export function page(site: PracticeSite, { title, content, user, status }: Page): Answer {
  // Also decides the window title: the front page is titled with the site's name itself, which
  // would otherwise appear twice.
  const { sitename } = site.state.settings
  const document = html`
    <!doctype html>
    <html lang="en">
      <head>
        <meta charset="utf-8" />
        <meta name="viewport" content="width=device-width, initial-scale=1" />
        <title>${title === sitename ? title : `${title} – ${sitename}`}</title>
        <link rel="icon" href="data:," />
        <link rel="stylesheet" href="${site.url}/theme/site.css" />
      </head>
      <body>
        <header>
          <a class="home" href="${site.url}/">${sitename}</a>
          ${
            user
              ? account(site, user)
              : html`
                  <a href="${site.url}/login/">Sign in</a>
                `
          }
        </header>
        <main>
          <h1>${title}</h1>
          ${content}
        </main>
      </body>
    </html>
  `
  return answer('text/html; charset=utf-8', document.text, status)
}

const account = ({ url }: PracticeSite, { id, firstname, lastname }: User) => html`
  <nav>
    <a href="${url}/my/">My courses</a>
    <a href="${url}/user/profile.php?id=${id}">${firstname} ${lastname}</a>
    <a href="${url}/login/logout.php">Sign out</a>
  </nav>
`

/**
 * No user is passed, so the header looks signed out even if the browser is not.
 */
export function refusalPage({ message, status }: Refusal, site: PracticeSite): Answer {
  return page(site, {
    title: 'This did not work',
    content: html`
      <p class="notice">${message}</p>
      <p><a href="${site.url}/">To the start page</a></p>
    `,
    status,
  })
}
