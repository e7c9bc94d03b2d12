/*
 * Walks through the wiki as a student and stops at named points along the way. The first walk
 * reads, edits and then writes a page offline, the second edits a page full of embedded material
 * and checks that the rest of its source survives, and the third switches between groups and
 * users. Each signs in for itself.
 */
import assert from 'node:assert/strict'
import type { Tour } from '#tour'
import { multiplying } from '../../../../practice-site/activities/page/multiplying.ts'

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

  async 'editing a page with formulas, a plot and embedded material'(app) {
    const pages = app.site.state.subwikis.flatMap(({ pages }) => pages)
    const page = pages.find(({ title }) => title === 'Water boatmen')
    assert(page)
    await app.signIn('student')
    // Points the borrowed material at files under other names, and at a picture through the
    // placeholder that wiki files use.
    const material = multiplying(`${app.site.url}/info`)
      .replaceAll('player.html', 'library.html')
      .replaceAll('Counting%20sheet.pdf', '/info/canteen.html')
      .replaceAll('microscope.png', '@@PLUGINFILE@@/pond.jpg')
    // Passes the markup through the browser's parser once, so that it already has the form in
    // which a browser writes it out. Otherwise the exact comparison at the end could fail over
    // mere notation.
    page.content = await app.page.evaluate((html) => {
      const template = document.createElement('template')
      template.innerHTML = html
      return template.innerHTML
    }, material)
    const { content } = page
    await app.openActivity('Pond diary')
    await app.click('Map', 'Water boatmen', 'Info', 'Edit')
    await app.see('A paramecium divides')
    await app.stop('edit-material')
    await app.page.getByRole('textbox', { name: 'Content' }).press('Control+Home')
    await app.page.keyboard.type('Yes! ')
    await app.click('Save')
    await app.find('View page')
    // `page` is the object in the site's state, so it shows the saved text. Nothing but the typed
    // 'Yes! ' may differ.
    assert.equal(page.content, content.replace('A paramecium', 'Yes! A paramecium'))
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
