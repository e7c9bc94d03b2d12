/*
 * Leads a student through the practice glossary: first browsing and searching, then writing an
 * entry offline and sending it later. Before most stops a `see` names a text of the new screen, so
 * that the stop shows it loaded.
 */
import type { Tour } from '#tour'

export default {
  async 'browsing and searching'(app) {
    await app.signIn('student')
    await app.openActivity('Words of the cell')
    await app.see('Cell wall')
    await app.stop('alphabetical')
    await app.click('Chloroplast')
    await app.see('Counting chloroplasts.pdf')
    await app.stop('entry')

    await app.backToList()
    await app.click('Browse entries')
    await app.stop('modes')
    await app.click('By category')
    await app.see('In the laboratory')
    await app.stop('by-category')
    await app.click('Browse entries', 'Search')
    // The word does not occur in 'Plasmolysis', so the search has to look beyond the concepts.
    await app.fill('Search query', 'shrink')
    await app.press('Enter')
    await app.see('Plasmolysis')
    await app.stop('search')
    await app.click('Plasmolysis')
    await app.see(/waiting for approval/)
    await app.stop('entry-unapproved')
  },

  async 'adding an entry'(app) {
    await app.signIn('student')
    await app.openActivity('Words of the cell')
    // While online: `stop` enlarges the window to the whole list, which then asks for the second page.
    await (await app.find('Load more')).dispatchEvent('click')
    await app.see('Vacuole')
    await app.click('Add a new entry')
    await app.fill('Concept', 'Amoeba')
    await app.fill('Definition', 'A single cell that moves by changing its shape.')
    await app.click('Add file')
    await app.pickFile('sketch.txt')
    await app.stop('new-entry')
    // Without a connection the save keeps the entry on the device, which the next stops need.
    await app.goOffline()
    await app.click('Save')
    await app.see('Not sent')
    await app.stop('entry-waiting')
    await app.click('Amoeba')
    await app.see('sketch.txt')
    await app.stop('entry-edit')
    // Saving the waiting entry again, now online, sends it and leads back to the list.
    await app.goOnline()
    await app.click('Save')
    await app.see('Cell wall')
  },
} satisfies Tour
