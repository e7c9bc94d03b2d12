/*
 * Serves the user's notifications and the settings for how they are delivered. inboxOf is the
 * common source for counting and listing: it refuses other people's inboxes and splits read from
 * unread. The two exported functions let the messaging calls list notifications and mark them as
 * read, so neither is registered here as a function of its own.
 */
import type { Notification } from '../content/notifications.ts'
import { html } from '../html.ts'
import { describePreferences, type Provider } from '../rules/output-preferences.ts'
import { int } from '../parameters.ts'
import { fullName } from '../records.ts'
import { Refusal } from '../refusal.ts'
import { define, type Call, type Functions } from './define.ts'

/**
 * Because more is spread last, it replaces whole properties. With byEmail, both default entries
 * become 'email' and nothing of the usual pair remains. The preference key is built from the name:
 * 'mod_quiz_confirmation' gives 'message_provider_mod_quiz_confirmation'.
 */
const provider = (component: string, name: string, displayname: string, more = {}): Provider => ({
  component,
  displayname,
  preferencekey: `message_provider_${name}`,
  defaults: { loggedin: 'popup,airnotifier', loggedoff: 'email,airnotifier' },
  ...more,
})

const byEmail = { defaults: { loggedin: 'email', loggedoff: 'email' } }

const providers = [
  provider('Assignment', 'mod_assign_assign_notification', 'Assignment notifications'),
  provider('Forum', 'mod_forum_posts', 'Subscribed forum posts'),
  provider('Forum', 'mod_forum_digests', 'Subscribed forum digests', byEmail),
  provider('Quiz', 'mod_quiz_confirmation', 'Confirmation of your quiz submissions', byEmail),
  provider('Quiz', 'mod_quiz_attempt_overdue', 'Warning when an attempt is overdue'),
  provider('System', 'kelvra_grades', 'New grades'),
  provider('System', 'kelvra_badges', 'Badges that you have earned'),
  provider('System', 'kelvra_notices', 'Notices from the administration', {
    locked: ['email', 'airnotifier'],
  }),
]

export const notificationFunctions: Functions = {
  message_popup_get_unread_popup_notification_count: define(
    { useridto: int },
    (call, { useridto }) => inboxOf(call, useridto, false).length,
  ),

  core_message_get_user_notification_preferences: define({}, ({ user }) => ({
    preferences: describePreferences(user, providers),
    warnings: [],
  })),
}

/** A user's read or unread notifications, oldest first, for `core_message_get_messages`. */
export function listNotifications(call: Call, useridto: number, isRead: boolean) {
  return inboxOf(call, useridto, isRead)
    .sort((a, b) => a.timecreated - b.timecreated)
    .map((notification) => describe(call, notification))
}

/** For `core_message_mark_message_read`. False when the id is none of the caller's notifications. */
export function markNotificationRead({ state, user }: Call, id: number, timeread: number): boolean {
  // The owner is part of the search, so another user's notification counts as not found and stays
  // unchanged.
  const notification = state.notifications.find((one) => one.id === id && one.useridto === user.id)
  // The first reading time wins: marking a notification again keeps the earlier time, yet the
  // result is still true.
  if (notification) notification.timeread ||= timeread
  return !!notification
}

/**
 * Returns a new array of the stored objects. Callers may sort the array, but changing an entry
 * would change the state.
 */
function inboxOf({ state, user }: Call, useridto: number, isRead: boolean): Notification[] {
  if (useridto !== user.id) throw new Refusal('accessdenied', 'Access denied')
  return state.notifications.filter((one) => one.useridto === user.id && !!one.timeread === isRead)
}

/**
 * Builds one notification in the shape that the message list uses, with notification set to 1. The
 * recipient is simply the caller, which holds because inboxOf lets only the caller's own entries
 * through.
 */
function describe({ site, state, user }: Call, notification: Notification) {
  const { id, useridfrom, text, courseid, path, timecreated, timeread } = notification
  // A notification whose sender is not among the users is shown as coming from the site, under its
  // name.
  const sender = state.users.find(({ id }) => id === useridfrom)
  const courseLink =
    !!courseid &&
    html`
      <a href="${site.url}/course/view.php?id=${courseid}">Course</a>
    `
  const markup = html`
    <p>${text}</p>
    ${courseLink}
  `.text
  // Only notifications that lead into a forum get this footer, and only in the plain fullmessage;
  // the HTML version goes without it. A missing path gives no footer.
  const footer = path?.startsWith('/mod/forum/')
    ? `\n${'-'.repeat(60)}\nUnsubscribe from this forum: ${site.url}/mod/forum/subscribe.php`
    : ''
  // The short message is the first line of the text: "Marked\nSee the comments" becomes "Marked".
  return {
    id,
    useridfrom,
    userfromfullname: sender ? fullName(sender) : state.settings.sitename,
    useridto: user.id,
    usertofullname: fullName(user),
    notification: 1,
    text: markup,
    smallmessage: text.split('\n')[0],
    fullmessage: text + footer,
    fullmessagehtml: markup,
    contexturl: path ? site.url + path : null,
    timecreated,
    timeread: timeread ?? null,
  }
}
