/*
 * Holds pages with fixed content, the list of letters and a bare video player. None of them asks
 * who is reading: no user is passed to `page`, so the header offers "Sign in" even to somebody who
 * is signed in. The letters come from the site's state, turned round in a copy so that the stored
 * order stays as it is, and their bodies are inserted as markup. The player skips the layout and
 * answers with a document of its own, whose video address is relative to the player's.
 */
import { html, raw } from '../html.ts'
import { answer } from '../http/answer.ts'
import type { Handler } from '../http/route.ts'
import { page } from './layout.ts'

/** Pages that everybody may read, also inside the application. */

export const policy: Handler = (site) =>
  page(site, {
    title: 'How we treat each other here',
    content: html`
      <section>
        <p>Be kind, name your sources, and keep your password to yourself.</p>
        <p>
          We keep what you write here for as long as you are with us, and show it to nobody else.
        </p>
      </section>
    `,
  })

/**
 * The link in it leads to another page that needs no sign-in, so a reader can follow it without
 * being sent to the login form.
 */
export const library: Handler = (site) =>
  page(site, {
    title: 'Library',
    content: html`
      <section>
        <h2>New this week</h2>
        <ul>
          <li>The Secret Life of Ponds</li>
          <li>Letters from a Revolution</li>
          <li>A Short Book about Large Numbers</li>
        </ul>
        <p><a href="${site.url}/info/canteen.html">What is there to eat?</a></p>
      </section>
    `,
  })

/**
 * Nothing here depends on the day or on the state; `site` is needed only for the layout.
 */
export const canteen: Handler = (site) =>
  page(site, {
    title: 'Canteen',
    content: html`
      <section>
        <table>
          <tr>
            <th>Monday</th>
            <td>Lentil soup</td>
          </tr>
          <tr>
            <th>Tuesday</th>
            <td>Mushroom risotto</td>
          </tr>
          <tr>
            <th>Wednesday</th>
            <td>Fish and potatoes</td>
          </tr>
          <tr>
            <th>Thursday</th>
            <td>Vegetable curry</td>
          </tr>
          <tr>
            <th>Friday</th>
            <td>Pancakes</td>
          </tr>
        </table>
      </section>
    `,
  })

/** `/mail`: the emails that a real site would have sent. */
export const mail: Handler = (site) =>
  page(site, {
    title: 'Letters',
    content: html`
      ${
        !site.state.letters.length &&
        html`
          <p class="quiet">No e-mail has been sent yet.</p>
        `
      }
      ${site.state.letters.toReversed().map(
        ({ to, subject, body }) => html`
          <section>
            <h2>${subject}</h2>
            <p class="quiet">To ${to}</p>
            ${raw(body)}
          </section>
        `,
      )}
    `,
  })

/** The player of a video service, made to be embedded. */
export const player: Handler = () =>
  answer(
    'text/html; charset=utf-8',
    html`
      <!doctype html>
      <html lang="en">
        <title>Paramecia</title>
        <link rel="icon" href="data:," />
        <style>
          body,
          video {
            width: 100%;
            height: 100vh;
            margin: 0;
            background: #1b2430;
          }
        </style>
        <video src="paramecium.webm" controls muted aria-label="Paramecia"></video>
      </html>
    `.text,
  )
