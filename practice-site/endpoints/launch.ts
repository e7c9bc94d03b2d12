/*
 * Moves a login between the browser and the application, in both directions. `launch` needs a
 * browser session without open duties; it sends the browser to the sign-in or duty page until that
 * holds, and then hands tokens over through a custom-scheme link. `keyLogin` does the reverse and
 * trades a key for a browser session.
 */
import { createHash } from 'node:crypto'
import { browserUser, checkIsOpen, privateTokenOf, signBrowserIn, tokenOf } from '../accounts.ts'
import { redirect } from '../http/answer.ts'
import { html, raw } from '../html.ts'
import { page } from '../pages/layout.ts'
import { need, Refusal } from '../refusal.ts'
import type { Handler } from '../http/route.ts'
import type { PracticeSite } from '../site.ts'
import type { User } from '../state.ts'
import { checkService } from './sign-in.ts'

/**
 * `/local/mobile/launch.php` and `/admin/tool/mobile/launch.php`: SSO. Logs the user in and
 * redirects to the application's custom URL scheme with the tokens.
 */
export const launch: Handler = (site, { address, cookies, query }) => {
  checkIsOpen(site)
  const { passport = '', urlscheme = '', oauthsso } = query
  const service = checkService(site, query.service)
  // The scheme becomes the start of a link that the page follows by itself. `my-app` passes, while
  // an empty value or `my app` does not.
  if (!/^[a-z][a-z0-9+.-]*$/i.test(urlscheme) || /^(javascript|data)$/i.test(urlscheme)) {
    throw new Refusal('invalidparameter', 'The application did not say how to get back to it.', 400)
  }
  const user = browserUser(site, cookies)
  // The present address goes along as `next`, so that the launch can resume after signing in.
  if (!user) return redirect(signInPage(site, address, oauthsso))
  const duty = dutyPage(user)
  if (duty) return redirect(`${site.url}${duty}?next=${encodeURIComponent(address)}`)
  const login = { user, service }
  // Covers the site's address and the request's `passport`, which binds the answer to both.
  const signature = createHash('md5')
    .update(site.url + passport)
    .digest('hex')
  // The order of the three parts matters, as nothing but their position tells them apart.
  const secrets = [signature, tokenOf(site, login), privateTokenOf(site, login)].join(':::')
  const back = `${urlscheme}://token=${Buffer.from(secrets).toString('base64')}`
  return page(site, {
    title: 'You are signed in',
    content: html`
      <p>The application takes over now.</p>
      <p><a class="button" id="launchapp" href="${back}">Back to the application</a></p>
      ${raw('<script>location.href = document.getElementById("launchapp").href</script>')}
    `,
  })
}

/** The page that the user must complete before logging in, if any. */
function dutyPage({ mustChangePassword, isIncomplete, hasAgreed }: User): string | undefined {
  // The order decides which page comes first when several duties are open: password, profile, then
  // policy.
  if (mustChangePassword) return '/login/change_password.php'
  if (isIncomplete) return '/user/edit.php'
  return hasAgreed ? undefined : '/user/policy.php'
}

function signInPage({ url }: PracticeSite, next: string, provider?: string): string {
  // Both forms end ready for one more parameter: provider 4 gives
  // `/auth/oauth2/login.php?id=4&next=…`, and no provider gives `/login/?next=…`.
  const page = provider ? `/auth/oauth2/login.php?id=${encodeURIComponent(provider)}&` : '/login/?'
  return `${url}${page}next=${encodeURIComponent(next)}`
}

/**
 * `/admin/tool/mobile/autologin.php`: starts a browser session for a one-time key, and redirects.
 */
export const keyLogin: Handler = (site, { query }) => {
  const { userid, key, urltogo = site.url } = query
  const owner = site.state.loginKeys[key]
  // Deleted before the checks, so the first try uses the key up, even one with the wrong `userid`.
  delete site.state.loginKeys[key]
  if (!owner || String(owner) !== userid) {
    throw new Refusal('invalidkey', 'This key is not valid any more. Please sign in.')
  }
  // The prefix alone is not enough, because a longer host name can begin with the same characters.
  // What follows must be empty or start with `/`, `?` or `#`.
  if (!urltogo.startsWith(site.url) || !/^([/?#]|$)/.test(urltogo.slice(site.url.length))) {
    throw new Refusal('invalidparameter', 'That page is not one of this site.', 400)
  }
  const user = need(
    site.state.users.find(({ id }) => id === owner),
    'user',
  )
  return redirect(urltogo, signBrowserIn(site, user))
}
