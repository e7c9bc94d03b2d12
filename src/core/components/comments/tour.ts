/*
 * Signs in as a student and stops at the viewer once a known comment is visible.
 */
import type { Tour } from '#tour'

const drawing =
  'contextLevel=module&instanceId=115&component=assignsubmission_comments&itemId=1&area=submission_comments'

export default {
  async 'the comments on a submission'(app) {
    await app.signIn('student')
    await app.showMenu()
    // The function runs in the page, where `drawing` does not exist, so it is passed as an
    // argument.
    await app.page.evaluate((query) => (location.hash = `/site/qx_commentviewer?${query}`), drawing)
    await app.see('Pencil is just right')
    await app.stop('viewer')
  },
} satisfies Tour
