import type { Tour } from '#tour'

export default {
  async 'reading a book, also after a restart without a connection'(app) {
    await app.signIn('student')
    await app.openActivity('The living cell')
    await app.see('A cell is the smallest thing')
    await app.stop('first-chapter')
    await app.click('Next', 'Table of contents')
    await app.stop('contents')

    await app.goOffline()
    await app.start()
    await app.openActivity('The living cell')
    await app.click('Table of contents', 'Inside the cell')
    await app.see('A membrane holds everything together')
    await app.stop('last-chapter-offline')
  },
} satisfies Tour
