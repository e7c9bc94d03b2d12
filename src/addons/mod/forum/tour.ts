/*
 * Walks through the forum's screens as a student and as a teacher, with named stops along the way.
 * Each walk signs in first and then opens an activity by its name. The steps build on one another:
 * a click needs the screen that the steps before it have opened, and going offline or online
 * decides whether a post is sent or waits.
 */
import type { Tour } from '#tour'

export const oddly = ['reading and replying']

export default {
  async 'reading and replying'(app) {
    await app.signIn('student')
    await app.openActivity('Field notes')
    await app.see('Heron on the jetty')
    await app.stop('discussions')
    await app.click('Whose eggs are these?')
    await app.see(/Too early for frogs/)
    await app.stop('discussion')
    await app.click('Info', 'Show replies nested')
    await app.page.getByText('Frogspawn').evaluate((text) => text.scrollIntoView())
    await app.stop('nested')

    await app.backToList()
    await app.click('Water temperatures, week 2', 'Reply')
    await app.fill('Message', 'Today there was ice at the edge.')
    await app.click('Add file')
    await app.pickFile('week 3.csv', 'day,surface\nMonday,4.0')
    await app.stop('reply')
    // The connection goes before the form is submitted, so that the reply is stored and shown as
    // "Not sent".
    await app.goOffline()
    await app.click('Post to forum')
    await app.see('Not sent')
    await app.stop('reply-waiting')
    await app.click('Edit')
    await app.stop('reply-edit')
    // The waiting reply is already open in the form when the connection returns, so it is sent
    // from there. `ForumSync` finds the stored reply by `postid` and `userid`, which the edit
    // leaves as they were.
    await app.goOnline()
    await app.click('Post to forum')
    await app.see('Today there was ice at the edge.')

    await app.backToList()
    await app.click(/Coach seats/)
    await app.see(/is locked/)
    await app.stop('locked')
  },

  async 'starting a discussion'(app) {
    await app.signIn('teacher')
    await app.openActivity('Borrow and lend')
    await app.see(/no discussion topics/)
    await app.stop('empty')
    await app.click('Add a new discussion topic')
    await app.fill('Subject', 'Spare boots')
    await app.fill('Message', 'Sizes 38 and 42 are in the shed.')
    await app.select('Group', 'Pond team')
    await app.stop('new-discussion')
    await app.click('Post to forum')
    await app.see('Spare boots')

    await app.goOffline()
    await app.click('Add a new discussion topic')
    await app.fill('Subject', 'Who has the long net?')
    await app.fill('Message', 'We need it on Monday.')
    await app.click('Post to forum')
    await app.see('Not sent')
    await app.stop('discussion-waiting')
    await app.click('Who has the long net?')
    await app.see('Discard')
    await app.stop('discussion-edit')
    // Removes the waiting discussion, so that nothing of this walk is left to be sent.
    await app.click('Discard', 'Delete')
  },

  async 'a long forum'(app) {
    await app.signIn('student')
    await app.openActivity('Would you have signed?', 'Europe after 1789')
    await app.see('Rights for whom?')
    await app.stop('debate')
  },
} satisfies Tour
