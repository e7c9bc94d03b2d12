/*
 * Signs up through the screens with custom profile fields, is held back once by errors, corrects
 * the answers, and compares what the site stored.
 */
import assert from 'node:assert/strict'
import type { Tour } from '#tour'

export default {
  async 'signing up with a field of each type'(app) {
    await app.start()
    await app.fill('Site address', app.site.url)
    await app.press('Enter')
    await app.click('Create new account')
    const answers = {
      Username: 'nora',
      Password: 'long enough',
      'Email address': 'nora@oakfield.example',
      'Email (again)': 'nora@oakfield.example',
      'First name': 'Nora',
      Surname: 'Lund',
      'Last school': 'Millbrook School',
      Birthday: '2020-03-09',
      'What I want to learn': 'How bees find their way home.',
    }
    for (const [label, answer] of Object.entries(answers)) await app.fill(label, answer)
    await app.click('I understand and agree', 'Create my new account')
    await app.stop('fields with errors')

    // The first attempt chose no house and gave a birthday in 2020; both are changed before the
    // second.
    await app.select('House', 'Hazel')
    await app.fill('Birthday', '2008-03-09')
    await app.click('Create my new account')
    await app.see('Success')
    // `goals` is checked apart from the others because it is stored with its format around the
    // text.
    const { goals, ...others } = app.site.state.users.at(-1)?.customfields ?? {}
    assert.match(goals, /How bees find their way home/)
    // The tour never touches `library` and `locker`, yet both are sent. Month 2 is March, so the
    // birthday is local midnight on March 9.
    assert.deepEqual(others, {
      house: 'Hazel',
      school: 'Millbrook School',
      birthday: String(new Date(2008, 2, 9).getTime() / 1000),
      library: '1',
      locker: '',
    })
  },
} satisfies Tour
