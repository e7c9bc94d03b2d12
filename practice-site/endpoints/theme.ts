/*
 * Serves the style sheets and SVG images of the site, each with its content type. The pages' style
 * sheet is read from disk at every request, so an edit shows without a restart. The application's
 * style sheet, the logo and the CAPTCHA take their content from the site's state, whereas module
 * icons are drawn from nothing but the requested address.
 */
import { readFileSync } from 'node:fs'
import { answer } from '../http/answer.ts'
import { html } from '../html.ts'
import type { Handler } from '../http/route.ts'

/** `/theme/site.css`: the style sheet of the site's pages. */
export const siteStyles: Handler = () =>
  answer('text/css', readFileSync(new URL('../pages/site.css', import.meta.url), 'utf8'))

/** `/theme/image.php/…`: generated icons and the default avatar. */
export const themeImage: Handler = (_site, { rest }) =>
  answer('image/svg+xml', rest.endsWith('/u/f1') ? somebody : moduleIcon(rest))

/**
 * Declared below the handler that uses it, which works because the handler reads it when a request
 * comes, after the module has loaded. The path draws the shoulders as a half circle of radius 36,
 * from x = 14 to x = 86 on the lower edge.
 */
const somebody = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 100 100">
<rect width="100" height="100" fill="#dfe5ec"/><circle cx="50" cy="39" r="18" fill="#94a3b5"/>
<path d="M14 100a36 36 0 0 1 72 0z" fill="#94a3b5"/></svg>`

/** The type's initial on a colour derived from its name; `rest` is like `/kelvra/forum/1/icon`. */
function moduleIcon(rest: string): string {
  // The leading slash makes the first part empty, so index 2 is `forum` in the example above.
  // Characters other than a to z are dropped, and a missing or emptied type becomes `?`, so there
  // is a first character to show and nothing that needs escaping in the SVG.
  const type = rest.split('/')[2]?.replace(/[^a-z]/g, '') || '?'
  // Adds up 37 times each character code and wraps at 360 degrees: `quiz` has the codes 113 + 117
  // + 105 + 122 = 457, which gives 16909 and the hue 349. The same type thus keeps its colour, and
  // types with the same letters in another order share one.
  const hue = [...type].reduce((sum, letter) => sum + letter.charCodeAt(0) * 37, 0) % 360
  return `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 48 48">
<rect width="48" height="48" rx="10" fill="hsl(${hue} 45% 42%)"/>
<text x="24" y="33" font-family="sans-serif" font-size="26" font-weight="600" text-anchor="middle"
  fill="#fff">${type[0].toUpperCase()}</text></svg>`
}

/** `/theme/mobile.css`: the site's style sheet for the application. */
export const mobileStyles: Handler = ({ state }) => answer('text/css', state.settings.mobileStyles)

/** `/theme/banner.svg`: referenced by that style sheet. */
export const banner: Handler = () =>
  answer(
    'image/svg+xml',
    `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 600 72" preserveAspectRatio="none">
<path d="M0 36q75-30 150 0t150 0 150 0 150 0v36H0z" fill="#dcedea"/>
<path d="M0 54q75-20 150 0t150 0 150 0 150 0v18H0z" fill="#c5e1dc"/></svg>`,
  )

/** `/theme/logo.svg`: the site's logo. */
export const logo: Handler = ({ state }) =>
  answer(
    'image/svg+xml',
    html`
      <svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 340 80">
        <circle cx="40" cy="40" r="32" fill="#14665a" />
        <path
          d="M40 60V30M40 44l13-10M40 38l-11-9"
          stroke="#fff"
          stroke-width="5"
          fill="none"
          stroke-linecap="round"
        />
        <text
          x="86"
          y="49"
          font-family="system-ui, sans-serif"
          font-size="26"
          font-weight="650"
          fill="#14665a"
        >
          ${state.settings.sitename}
        </text>
      </svg>
    `.text,
  )

/** `/theme/captcha.svg`: the CAPTCHA image. */
export const captcha: Handler = ({ state }, { query }) =>
  answer(
    'image/svg+xml',
    html`
      <svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 300 70">
        <rect width="300" height="70" fill="#eef2f5" />
        <text
          x="150"
          y="45"
          font-family="serif"
          font-size="30"
          font-style="italic"
          text-anchor="middle"
          transform="rotate(-3 150 35)"
        >
          ${state.captchas[query.hash] ?? ''}
        </text>
        <path d="M10 40q70-25 140 0t140-5" stroke="#1b2733" fill="none" />
      </svg>
    `.text,
  )
