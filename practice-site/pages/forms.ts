import { browserUser } from '../accounts.ts'
import { redirect, type Answer } from '../http/answer.ts'
import { html, type Markup } from '../html.ts'
import { Refusal } from '../refusal.ts'
import type { SiteRequest } from '../http/request.ts'
import type { Handler } from '../http/route.ts'
import type { PracticeSite } from '../site.ts'
import type { User } from '../state.ts'
import { page } from './layout.ts'

type UserHandler = (site: PracticeSite, request: SiteRequest, user: User) => Answer

/** A page for people who are signed in; others are sent to sign in first. */
export function forUser(handle: UserHandler): Handler {
  return (site, request) => {
    const user = browserUser(site, request.cookies)
    if (user) return handle(site, request, user)
    return redirect(`${site.url}/login/?next=${encodeURIComponent(request.address)}`)
  }
}

interface Form {
  title: string
  fields: Markup
  button: string
  /** Handles the submission; throws a `Refusal` to show its message on the form. */
  accept(): Answer
}

/** Shows a form until what was sent is accepted. */
export function formPage(site: PracticeSite, request: SiteRequest, form: Form): Answer {
  if (request.method !== 'POST') return show(site, request, form)
  try {
    return form.accept()
  } catch (error) {
    if (error instanceof Refusal) return show(site, request, form, error.message)
    throw error
  }
}

function show(
  site: PracticeSite,
  { cookies }: SiteRequest,
  { title, fields, button }: Form,
  notice?: string,
): Answer {
  const content = html`
    <form method="post">
      ${
        notice !== undefined &&
        html`
          <p class="notice" role="alert">${notice}</p>
        `
      }
      ${fields}
      <button>${button}</button>
    </form>
  `
  return page(site, { title, content, user: browserUser(site, cookies) })
}

export function textField(name: string, label: string, value = ''): Markup {
  return html`
    <label>
      ${label}
      <input name="${name}" value="${value}" />
    </label>
  `
}

export function passwordField(name: string, label: string): Markup {
  return html`
    <label>
      ${label}
      <input name="${name}" type="password" autocomplete="current-password" required />
    </label>
  `
}

export function checkBox(name: string, label: string): Markup {
  return html`
    <label class="choice">
      <input name="${name}" type="checkbox" required />
      ${label}
    </label>
  `
}

/** The `next` URL from the query, restricted to this site (no open redirect). */
export function nextPage({ url }: PracticeSite, { query }: SiteRequest, usual = '/my/'): string {
  const next = query.next ?? ''
  return url + (/^\/(?![/\\])/.test(next) ? next : usual)
}
