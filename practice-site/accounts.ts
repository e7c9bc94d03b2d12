/*
 * Answers who is calling the practice site, by web service token, by password or by browser
 * cookie, and throws a `Refusal` with an error code when a call may not go on. Tokens are never
 * stored: they are computed from the account and found again by computing them for every user and
 * service. Browser sessions are the exception, being random ids kept in the site's state.
 */
import { createHash, randomUUID } from 'node:crypto'
import config from '../config.json' with { type: 'json' }
import { Refusal } from './refusal.ts'
import type { PracticeSite } from './site.ts'
import type { User } from './state.ts'

export const coreService = config.wsservice
export const pluginService = config.wsextservice

/**
 * A user has one login for each service, and the two have different tokens.
 */
export interface Login {
  user: User
  service: string
}

/**
 * Tokens are derived from the account rather than random, so that logins survive a restart of the
 * practice site. Changing the password changes them.
 */
export function tokenOf(site: PracticeSite, { user, service }: Login, kind = 'token'): string {
  // Raising `tokenGeneration` replaces the user's tokens without a new password. `kind` keeps two
  // tokens of the same login apart.
  const account = [site.url, user.username, user.password, user.tokenGeneration, service, kind]
  return createHash('md5').update(account.join('\n')).digest('hex')
}

/**
 * `findLogin` compares with the default kind only, so a private token is not accepted in place of
 * a token.
 */
export function privateTokenOf(site: PracticeSite, login: Login): string {
  return tokenOf(site, login, 'private')
}

export function findLogin(site: PracticeSite, token: string): Login {
  const logins = site.state.users.flatMap((user) =>
    [coreService, pluginService].map((service) => ({ user, service })),
  )
  // Deleted users are searched too, so that their tokens get a refusal of their own below.
  const login = logins.find((login) => tokenOf(site, login) === token)
  if (!login) throw new Refusal('invalidtoken', 'Invalid token - token not found')
  if (login.user.isDeleted) throw new Refusal('userdeleted', 'This user account has been deleted')
  return login
}

export function checkPassword(site: PracticeSite, username: string, password: string): User {
  // " Maya " finds "maya": only the typed name is normalised, so stored names must be in lower
  // case.
  const user = site.state.users.find((user) => user.username === username.trim().toLowerCase())
  if (!user || user.isDeleted || user.password !== password) {
    throw new Refusal('invalidlogin', 'Invalid login, please try again')
  }
  // Comes after the password check, so only someone who knows the password learns that the account
  // is unconfirmed.
  if (user.confirmation) {
    throw new Refusal(
      'usernotconfirmed',
      'Please confirm your account with the link in your e-mail',
    )
  }
  return user
}

/**
 * Refuses users who must first change their password, complete their profile or accept the policy.
 */
export function checkDuties({ mustChangePassword, isIncomplete, hasAgreed }: User) {
  // Only the first open duty is reported; the next one shows once that is done.
  if (mustChangePassword) {
    throw new Refusal('forcepasswordchangenotice', 'You must change your password to proceed.')
  }
  if (isIncomplete) throw new Refusal('usernotfullysetup', 'Please complete your profile first.')
  if (!hasAgreed)
    throw new Refusal('sitepolicynotagreed', 'You have not agreed to the site policy.')
}

export function checkIsOpen({ state }: PracticeSite) {
  const { maintenance } = state.settings
  if (maintenance) throw new Refusal('sitemaintenance', maintenance, 503)
}

const sessionCookie = 'KelvraSession'

/** The Set-Cookie header that starts a browser session, or ends it when there is no user. */
export function signBrowserIn({ state, url }: PracticeSite, user?: User): Record<string, string> {
  const session = user ? randomUUID() : ''
  if (user) state.sessions[session] = user.id
  const path = new URL(url).pathname
  return { 'Set-Cookie': `${sessionCookie}=${session}; Path=${path}; HttpOnly; SameSite=Lax` }
}

export function browserUser(
  { state }: PracticeSite,
  cookies: Record<string, string>,
): User | undefined {
  // An unknown or absent cookie gives no id, which matches no user.
  const id = state.sessions[cookies[sessionCookie]]
  return state.users.find((user) => user.id === id && !user.isDeleted)
}
