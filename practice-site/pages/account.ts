/*
 * Serves the pages where a browser signs in or out and where people change their own account. Most
 * handlers pass a form to `formPage`, which shows it until a POST arrives and then runs `accept`;
 * a `Refusal` thrown there brings the form back with its message. `accept` therefore does its
 * checks before it writes to the user object. Several handlers end in a redirect through
 * `nextPage`, which keeps the target within this site.
 */
import { checkPassword, signBrowserIn } from '../accounts.ts'
import { redirect, type Answer } from '../http/answer.ts'
import { checkNewPassword } from '../functions/sign-up.ts'
import { html } from '../html.ts'
import { need, Refusal } from '../refusal.ts'
import { field, type SiteRequest } from '../http/request.ts'
import type { Handler } from '../http/route.ts'
import type { PracticeSite } from '../site.ts'
import { checkBox, formPage, forUser, nextPage, passwordField, textField } from './forms.ts'
import { page } from './layout.ts'

export const login: Handler = (site, request) =>
  formPage(site, request, {
    title: 'Sign in',
    fields: html`
      <label>
        Username
        <input name="username" autocomplete="username" autofocus />
      </label>
      ${passwordField('password', 'Password')}
      <a href="${site.url}/login/forgot_password.php">Forgotten your password?</a>
    `,
    button: 'Sign in',
    // The form has no action, so it posts back to the address it was shown at and `next` is still
    // in the query: from `/login/?next=%2Fmy%2F` the browser goes on to `/my/`.
    accept() {
      const user = checkPassword(site, field(request, 'username'), field(request, 'password'))
      return redirect(nextPage(site, request), signBrowserIn(site, user))
    },
  })

/**
 * The same helper as for signing in, called without a user. The front page can be shown to
 * somebody who is signed out.
 */
export const logout: Handler = (site) => redirect(`${site.url}/`, signBrowserIn(site))

/** The login page of the simulated OAuth identity provider. */
export const providerLogin: Handler = (site, request) => {
  // This handler does not use `formPage`, so an error thrown by `need` leaves the handler instead
  // of becoming a notice on the page.
  const provider = need(site.state.settings.identityProvider, 'identity provider')
  // Both the buttons and the POST below use this list, so a posted username that had no button
  // finds no account.
  const people = site.state.users.filter(
    (user) => !user.isDeleted && !user.confirmation && !user.isExtra,
  )
  if (request.method === 'POST') {
    const user = need(
      people.find(({ username }) => username === field(request, 'username')),
      'account',
    )
    return redirect(nextPage(site, request), signBrowserIn(site, user))
  }
  // Each button submits its own username, so one click both picks the person and sends the form,
  // without a password.
  const buttons = people.map(
    ({ username, firstname, lastname }) => html`
      <button class="quiet" name="username" value="${username}">${firstname} ${lastname}</button>
    `,
  )
  return page(site, {
    title: provider,
    content: html`
      <form method="post">${buttons}</form>
    `,
  })
}

export const changePassword = forUser((site, request, user) =>
  formPage(site, request, {
    title: 'Change password',
    fields: html`
      ${passwordField('password', 'Your password now')}
      ${passwordField('newpassword', 'The new one (at least 8 characters)')}
    `,
    button: 'Change it',
    accept() {
      // The result is not used: a wrong password can stop the change only by an exception, so this
      // call has to stay ahead of the assignments.
      checkPassword(site, user.username, field(request, 'password'))
      const wanted = field(request, 'newpassword')
      if (wanted === user.password) throw new Refusal('mustchange', 'Choose another one than now.')
      checkNewPassword(wanted)
      user.password = wanted
      user.mustChangePassword = false
      return done(site, request, 'Your password is changed')
    },
  }),
)

export const editProfile = forUser((site, request, user) =>
  formPage(site, request, {
    title: 'Your profile',
    fields: html`
      ${textField('firstname', 'First name', user.firstname)}
      ${textField('lastname', 'Surname', user.lastname)}
      ${textField('email', 'Email address', user.email)} ${textField('city', 'City', user.city)}
    `,
    button: 'Save',
    accept() {
      const names = ['firstname', 'lastname', 'email', 'city'] as const
      // All four fields are checked before any is stored, so a refused form leaves the user
      // unchanged. A field of nothing but spaces counts as empty.
      const missing = names.find((name) => !field(request, name).trim())
      if (missing) throw new Refusal('missingfield', 'Please fill in every field.')
      for (const name of names) user[name] = field(request, name).trim()
      user.isIncomplete = false
      return done(site, request, 'Your profile is saved')
    },
  }),
)

/** Redirects to `next`, or tells the user to return to the application. */
function done(site: PracticeSite, request: SiteRequest, title: string): Answer {
  // An empty `next` counts as none and gets the message. One that `nextPage` rejects still
  // redirects, but to `/my/`.
  if (request.query.next) return redirect(nextPage(site, request))
  return page(site, {
    title,
    content: html`
      <p>You can go back to the application now.</p>
    `,
  })
}

export const agreeToPolicy = forUser((site, request, user) =>
  formPage(site, request, {
    title: 'Site policy',
    fields: html`
      <a href="${site.url}/info/policy.html">Read the policy</a>
      ${checkBox('agreed', 'I have read it and agree')}
    `,
    button: 'Go on',
    accept() {
      user.hasAgreed = true
      return redirect(nextPage(site, request))
    },
  }),
)

export const forgotPassword: Handler = (site, request) =>
  formPage(site, request, {
    title: 'Forgotten password',
    fields: textField('email', 'Your email address'),
    button: 'Send me a letter',
    // The reply is the same for every address, so it does not tell whether an account exists.
    accept: () =>
      page(site, {
        title: 'Look into your mailbox',
        content: html`
          <p>If the address belongs to an account, a letter is on its way.</p>
        `,
      }),
  })

/** The target of the link in the confirmation email. */
export const confirm: Handler = (site, { query }) => {
  // Accounts with nothing to confirm have to be skipped first: without that test, a link with no
  // code would compare undefined with undefined and match one of them.
  const user = need(
    site.state.users.find(({ confirmation }) => confirmation && confirmation === query.code),
    'account to confirm',
  )
  // The code works only once, and from now on `providerLogin` can offer this person.
  delete user.confirmation
  // The slash is part of the test: without it, an address whose host merely begins like this
  // site's would pass too.
  const launch = query.redirect?.startsWith(`${site.url}/`) ? query.redirect : undefined
  return page(site, {
    title: `Welcome, ${user.firstname}`,
    content: html`
      <p>Your account is ready.</p>
      ${
        !!launch &&
        html`
          <a class="button" href="${launch}">Sign in with the application</a>
        `
      }
    `,
  })
}
