/*
 * Walks through two launches of the same tool, first from its screen and then from the row in the
 * course.
 */
import type { Tour } from '#tour'

export default {
  async 'launching a tool twice'(app) {
    async function launch(click: () => Promise<void>) {
      // Listens before the click, as the window could otherwise open unnoticed.
      const [popup] = await Promise.all([app.page.context().waitForEvent('page'), click()])
      await popup.getByText('Welcome, Maya').waitFor()
      await popup.close()
    }

    await app.signIn('student')
    await app.openActivity('Climate simulator')
    await app.stop('tool')
    await launch(() => app.click('Launch the activity'))
    await app.back()
    await launch(() => app.page.getByLabel('Launch the activity').click())
  },
} satisfies Tour
