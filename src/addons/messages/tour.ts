/*
 * Walks through messaging as a student in two scripts, which drive the screens through the `app`
 * they are given. The steps build on each other: a step relies on the screen, and on the
 * connection, that the one before it left.
 */
import type { Tour } from '#tour'

export const oddly = ['reading and writing messages']

export default {
  async 'reading and writing messages'(app) {
    await app.signIn('student')
    await app.menu('Messages')
    await app.stop('conversations')
    await app.click('Amara Osei')
    await app.see('New messages')
    await app.fill('New message', 'Yes, a red one!\nThank you.')
    await app.stop('conversation')
    await app.click('Send')
    // The answer has to be on screen before the stop named after it.
    await app.see('You are welcome!')
    await app.click('Edit')
    await app.stop('answered and editing')
    await app.backToList()

    await app.click('Oliver Grant')
    await app.click('Load previous messages')
    await app.stop('older messages')
    await app.backToList()

    await app.fill('Message', 'tadpoles')
    await app.press('Enter')
    await app.stop('message search')
    await app.click('Clear search', 'Priya Nair')
    await app.see('We need one more')
    // Stays offline to the end of this script, so the message waits and the last stop shows it
    // unsent.
    await app.goOffline()
    await app.fill('New message', 'Count me in.')
    await app.click('Send')
    await app.see('Not sent yet')
    await app.stop('offline')
  },

  async 'contacts and preferences'(app) {
    await app.signIn('student')
    await app.menu('Messages')
    await app.click('Contacts')
    await app.stop('contacts')
    await app.fill('Contact name', 'Riv')
    // Three letters of the name are enough to find the person who is opened next.
    await app.press('Enter')
    await app.stop('contact search')
    await app.click('Tomás Rivera')
    await app.stop('empty conversation')
    await app.fill('New message', 'Hello')
    await app.click('Send')
    // The refusal comes as a dialog, which has to be closed before the field can be emptied.
    await app.see('has blocked you')
    await app.stop('refused')
    await app.click('OK')
    // The field still has the refused text, and the application would ask before it leaves the screen.
    await app.fill('New message', '')
    await app.click('View profile', 'Add contact')
    await app.find('Remove contact')
    await app.stop('profile')

    await app.menu('Settings')
    await app.click('Message preferences')
    await app.stop('preferences')
    await app.menu('Change site')
    await app.stop('unread count of a site')
  },
} satisfies Tour
