/*
 * Walks the app through profile screens, signing in, navigating and checking texts between named
 * stops; the second walk also edits the practice site's users directly to reach rare states.
 */
import { readFile } from 'node:fs/promises'
import type { Tour } from '#tour'

export const oddly = ['a very long name, and a user who has been deleted']

export default {
  async 'the own profile, its details and a new picture'(app) {
    await app.signIn('student')
    await app.menu('Maya Lindqvist')
    await app.stop('own profile')
    await app.click('Details')
    await app.see('Millbrook School')
    await app.find('April 18, 2007')
    await app.stop('details')
    await app.back()

    const picture = app.page.locator('.portrait img')
    const before = await picture.getAttribute('src')
    await app.click('New picture')
    await app.pickFile('leaf.jpg', await readFile('practice-site/assets/leaf.jpg'))
    // Waits until the image has another address than the one read before the upload, or the stop
    // could still show the old picture.
    await picture.and(app.page.locator(`:not([src="${before}"])`)).waitFor()
    await app.stop('new picture')
  },

  async 'a very long name, and a user who has been deleted'(app) {
    const [oliver, priya] = [5, 6].map((id) => app.site.state.users.find((user) => user.id === id)!)
    oliver.lastname = 'Grant-Wolfeschlegelsteinhausenbergerdorff of Upper Oakfield'
    await app.signIn('teacher')
    await app.openCourseOption('Participants')
    await app.click(/^Oliver Grant/)
    await app.stop('long name')

    await app.backToList()
    // Marked as deleted only after the participants were opened, so the click follows an entry
    // whose account has gone since.
    priya.isDeleted = true
    await app.click('Priya Nair')
    await app.see('This user account has been deleted')
    await app.stop('deleted user')
  },
} satisfies Tour
