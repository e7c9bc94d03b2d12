/*
 * Shows a person's profile to a signed-in user, who is the viewer in the header but not
 * necessarily the person shown.
 */
import { pictureOf } from '../files/files.ts'
import { html, raw } from '../html.ts'
import { findUser, fullName } from '../records.ts'
import { forUser } from './forms.ts'
import { page } from './layout.ts'
import { forBrowser } from './texts.ts'

export const profile = forUser((site, { query }, viewer) => {
  // Only a missing `id` means the viewer; an empty one becomes 0.
  const shown = findUser(site.state, Number(query.id ?? viewer.id))
  const { description = '', city, interests } = shown
  return page(site, {
    title: fullName(shown),
    user: viewer,
    content: html`
      <section>
        <img src="${forBrowser(pictureOf(site, shown))}" alt="" width="120" />
        ${raw(description)}
        <p>${city}</p>
        <p class="quiet">${interests}</p>
      </section>
    `,
  })
})
