/*
 * Opens a description from the gallery page and looks for its text before the stop.
 */
import type { Tour } from '#tour'

export default {
  async 'a description on its own screen'(app) {
    await app.start('gallery.html')
    await app.click('frames', /Description|Info/)
    await app.see('Two pages about a pond.')
    await app.stop('description')
  },
} satisfies Tour
