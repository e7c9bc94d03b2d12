/*
 * Lets a visitor without an account read the sign-up form's settings and create an account. The
 * settings call may issue a captcha, whose hash must come back with the sign-up so that the answer
 * can be compared. A sign-up is first checked as a whole by findFaults; only when that finds
 * nothing are the user and the confirmation letter added to the state.
 */
import { randomUUID } from 'node:crypto'
import { profileFields } from '../content/profile-fields.ts'
import { html } from '../html.ts'
import { list, optional, record, text } from '../parameters.ts'
import { Refusal } from '../refusal.ts'
import type { SiteState, User } from '../state.ts'
import { defineOpen, type Functions, type OpenCall } from './define.ts'

/**
 * Used by the policy text, by checkNewPassword and by findFaults, so the announced and the
 * enforced length stay equal.
 */
const shortestPassword = 8

/**
 * Throws on a short password, whereas findFaults reports it as a warning beside the other faults.
 * Seven characters are refused, eight pass.
 */
export function checkNewPassword(password: string) {
  if (password.length < shortestPassword) {
    throw new Refusal(
      'passwordpolicy',
      `Passwords must have ${shortestPassword} characters or more.`,
    )
  }
}

/** A text area arrives as JSON, with its format beside the text. */
const storedValue = ({ type, value }: { type: string; value: string }): string =>
  type === 'textarea' ? JSON.parse(value).text : value

export const openSignUpFunctions: Functions<OpenCall> = {
  auth_email_get_signup_settings: defineOpen({}, ({ site, state }) => {
    const { hasCaptcha } = state.settings
    // Each request for the settings stores a new captcha. Without captchas hash stays undefined,
    // and spreading it below adds no keys to the answer.
    const hash = hasCaptcha ? makeCaptcha(state) : undefined
    return {
      namefields: ['firstname', 'lastname'],
      passwordpolicy: `At least ${shortestPassword} characters`,
      sitepolicy: `${site.url}/info/policy.html`,
      defaultcity: 'Oakfield',
      country: 'GB',
      profilefields: profileFields,
      ...(hash && {
        recaptchachallengehash: hash,
        recaptchachallengeimage: `${site.url}/theme/captcha.svg?hash=${hash}`,
      }),
      warnings: [],
    }
  }),

  auth_email_signup_user: defineOpen(
    {
      username: text,
      password: text,
      firstname: text,
      lastname: text,
      email: text,
      city: optional(text),
      country: optional(text),
      recaptchachallengehash: optional(text),
      recaptcharesponse: optional(text),
      customprofilefields: optional(list(record({ type: text, name: text, value: text })), []),
      redirect: optional(text),
    },
    ({ site, state }, { customprofilefields, redirect, ...sent }) => {
      if (!state.settings.hasSignup) {
        throw new Refusal('registrationdisabled', 'Nobody can sign up by e-mail on this site.')
      }
      // All faults are reported in one answer, each tied to its field by item, so the form can
      // show them together.
      const warnings = findFaults(state, sent).map(([item, message]) => ({
        item,
        itemid: 0,
        warningcode: 'fielderror',
        message,
      }))
      if (warnings.length) return { success: false, warnings }
      const confirmation = randomUUID()
      const { username, password, firstname, lastname, email, city, country } = sent
      // Field names lose their prefix: 'profile_field_hobby' is stored as 'hobby'. A text area
      // whose value is not valid JSON throws here, before anything has been added to the state.
      const customfields = Object.fromEntries(
        customprofilefields.map((field) => [
          field.name.replace('profile_field_', ''),
          storedValue(field),
        ]),
      )
      // The id is one above the highest in use, so ids 2, 5 and 9 give 10. This needs at least one
      // existing user, since Math.max of nothing is -Infinity.
      const user: User = {
        id: Math.max(...state.users.map(({ id }) => id)) + 1,
        username,
        password,
        firstname,
        lastname,
        email,
        city,
        country,
        customfields,
        homepage: 1,
        tokenGeneration: 0,
        hasAgreed: true,
        confirmation,
        lastaccess: 0,
      }
      state.users.push(user)
      // URLSearchParams escapes the redirect address, so its own ? and & cannot break up the link.
      // Without a redirect only the code is sent.
      const query = new URLSearchParams({ code: confirmation, ...(redirect && { redirect }) })
      // The letter carries the same code that was stored on the user as confirmation; the link is
      // useful only while the two agree.
      state.letters.push({
        to: email,
        subject: `${state.settings.sitename}: your new account`,
        body: html`
          <p>
            Hello ${firstname},
            <a href="${site.url}/login/confirm.php?${`${query}`}">confirm your account</a>
            and you can sign in.
          </p>
        `.text,
      })
      return { success: true, warnings: [] }
    },
  ),
}

/**
 * Just the fields that findFaults reads. The sign-up passes more, such as the names and the city,
 * which go unchecked there.
 */
interface SignUp {
  username: string
  password: string
  email: string
  recaptchachallengehash?: string
  recaptcharesponse?: string
}

/** The invalid fields, each with its message. */
function findFaults({ users, settings, captchas }: SiteState, sent: SignUp): [string, string][] {
  const { username, password, email, recaptchachallengehash = '', recaptcharesponse } = sent
  const isTaken = users.some((user) => user.username === username)
  const hasAccount = users.some((user) => user.email === email)
  // The answer may differ in case and outer spaces: " Pond Maple " matches "pond maple". The space
  // between the words must be exactly one.
  const isRead = captchas[recaptchachallengehash] === recaptcharesponse?.trim().toLowerCase()
  // Each entry holds whether the fault applies, the field and the message. One field can appear
  // twice, as when a username is both taken and badly formed.
  const faults: [boolean, string, string][] = [
    [
      !/^[a-z0-9._@-]+$/.test(username),
      'username',
      'The username has characters that cannot be used',
    ],
    [isTaken, 'username', 'This username already exists, choose another'],
    [password.length < shortestPassword, 'password', 'This password is too short'],
    [!/^[^@\s]+@[^@\s]+\.[^@\s]+$/.test(email), 'email', 'Invalid email address'],
    [hasAccount, 'email', 'This email address is already registered'],
    [settings.hasCaptcha && !isRead, 'recaptcharesponse', 'The words do not match the picture'],
  ]
  return faults.filter(([isWrong]) => isWrong).map(([, item, message]) => [item, message])
}

/**
 * Keep these in lower case: the visitor's answer is lowered before the comparison, so a capital
 * here could never be matched.
 */
const captchaWords = ['pond', 'maple', 'river', 'lantern', 'violet', 'harbour']

/**
 * Stores two randomly picked words under a new hash and returns only the hash. Both picks are
 * independent, so the same word can come twice.
 */
export function makeCaptcha(state: SiteState): string {
  const hash = randomUUID()
  const pick = () => captchaWords[Math.floor(Math.random() * captchaWords.length)]
  state.captchas[hash] = `${pick()} ${pick()}`
  return hash
}
