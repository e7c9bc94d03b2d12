/*
 * Walks through the database activity as a user would, and stops at named points along the way.
 * Each tour signs in for itself, and its steps depend on the screen that the step before them left
 * open. Waiting for a text with `see` before a stop makes sure that the expected content has
 * arrived.
 */
import { readFile } from 'node:fs/promises'
import type { Tour } from '#tour'

const photo = new URL('../../../../practice-site/assets/pond.jpg', import.meta.url)

/**
 * Repeats the name of a tour below word for word, so the two have to be renamed together.
 */
export const oddly = ['adding and approving offline']

export default {
  async 'reading and searching a table'(app) {
    await app.signIn('student')
    await app.openActivity('Species we found')
    await app.see('Common frog')
    await app.stop('table')
    await app.click('Common frog')
    await app.see('Comments (2)')
    await app.stop('entry')
    await app.click('Next')
    await app.see('The old one by the gate.')
    await app.back()
    await app.click('Next')
    await app.see('Common reed')
    await app.stop('last-page')

    await app.click('Search')
    await app.fill(/^Search$/, 'unicorn')
    await app.stop('search')
    await app.press('Enter')
    await app.see('No matching entries found!')
    await app.stop('no-match')
    await app.click('Search', 'Advanced search')
    await app.select('Kind', 'Bird')
    await app.stop('advanced-search')
    // Looked up inside the dialog, because "Search" also names a control outside it that was
    // clicked earlier.
    await app.page.getByRole('dialog').getByRole('button', { name: 'Search', exact: true }).click()
    await app.see('Goldfinch')
    await app.stop('found')
  },

  async 'adding and approving offline'(app) {
    await app.signIn('teacher')
    await app.openActivity('Species we found')
    await app.click('Add entries')
    await app.fill('Place °N', '51.5')
    await app.stop('add')
    // Saved with only one coordinate filled in, to bring up the message about a missing value. The
    // form stays open, and the steps after going offline complete the same entry.
    await app.click('Save')
    await app.see('You must supply a value here.')
    await app.stop('refused')
    await app.goOffline()
    await app.fill('Species', 'White water lily')
    await app.select('Kind', 'Plant')
    await app.fill('Count', '12')
    await app.fill('Place °E', '0')
    await app.click('Add file')
    await app.pickFile('lily.jpg', await readFile(photo), 'image/jpeg')
    await app.fill('Alternative text', 'Lilies on the pond')
    await app.stop('add-picture')
    await app.click('Save')
    await app.see(/has offline data/)
    // Still offline here, so the approval has to work on an entry that only the device holds.
    await app.click('Approve')
    await app.see('Entry approved')
    await app.stop('waiting')
  },

  async cards(app) {
    await app.signIn('student')
    await app.openActivity('Places worth a visit')
    await app.see('The north bank')
    await app.stop('cards')
    await app.click('More')
    await app.see(/Changed on/)
    await app.stop('card')
    await app.click('Edit')
    await app.see('Alternative text')
    await app.stop('edit')
  },
} satisfies Tour
