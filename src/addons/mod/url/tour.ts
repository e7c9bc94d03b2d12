/*
 * Opens one link activity and returns, then follows the link of another to the text it leads to.
 */
import type { Tour } from '#tour'

export default {
  async 'following links'(app) {
    await app.signIn('student')
    await app.openActivity('A gene, letter by letter')
    await app.stop('address')
    await app.back()
    await app.click('Look up the parts of a cell', 'Open the link')
    await app.see('A cell is the smallest thing')
  },
} satisfies Tour
