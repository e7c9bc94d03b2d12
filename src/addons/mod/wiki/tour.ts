import type { Tour } from '#tour'

export default {
  async 'reading and writing a wiki'(app) {
    await app.signIn('student')
    await app.openActivity('Pond diary')
    await app.see('The first tadpoles')
    await app.stop('page')
    await app.click('Water samples')
    await app.see('Temperature')
    await app.stop('linked-page')
    await app.click('Info', 'Edit')
    await app.see('Save')
    await app.stop('edit')
    await app.click('Save')
    await app.find('View page')

    await app.goOffline()
    await app.click('Info', 'Create page')
    await app.fill('Title of the new page', 'C++ notes')
    await app.fill('Content', 'The program that reads our thermometer.')
    await app.stop('new-page')
    await app.click('Save')
    await app.see(/has offline data/)
    await app.stop('waiting')
    await app.click('Map')
    await app.stop('map')
  },

  async 'subwikis of groups and users'(app) {
    await app.signIn('student')
    await app.openActivity('Team reports')
    await app.click('Choose a group or user')
    await app.stop('groups')
    await app.click('Meadow team')
    await app.see('bumblebees')
    await app.stop('other-group')
    await app.click("Back to the wiki's home")
    await app.back()
    await app.click('Laboratory notebook')
    await app.see('This page has no content.')
    await app.stop('empty')
    await app.click('Choose a group or user')
    await app.stop('users')
  },
} satisfies Tour
