/*
 * Takes a teacher through writing two course notes in the running app, one sent while connected
 * and one written offline and sent later. The steps share one app and depend on their order: the
 * second note uses the dialog reopened after the first, and it must be stored before the
 * connection returns.
 */
import type { Tour } from '#tour'

export default {
  async 'a teacher writes notes, also without a connection'(app) {
    const writeAbout = async (name: string, text: string) => {
      await app.click(name, 'Add a new note')
      await app.select('Context', 'Course notes')
      await app.fill('Note', text)
    }
    const send = () => app.page.getByRole('dialog').locator('[type=submit]').click()

    await app.signIn('teacher')
    await app.openCourseOption('Notes')
    await app.stop('types')
    await app.click('Course notes')
    await writeAbout('Oliver Grant', 'The second slide was perfect.')
    await app.stop('new note')
    await send()
    await app.see('Note created')
    await app.click('OK', 'Add a new note')

    await app.select('Context', 'Course notes')
    await app.fill('Note', 'Borrowed a hand lens at the pond. Back on Monday.')
    await app.goOffline()
    await send()
    await app.see('Data stored in the device')
    await app.click('OK')
    await app.openCourseOption('Notes')
    await app.click('Course notes')
    await app.see('Not sent')
    await app.stop('waiting note')

    await app.goOnline()
    await app.click('Info', /^(Synchronize now|Refresh)$/)
    await app.see('The second slide was perfect.')
    // The label goes only when the stored note has been sent, so waiting here keeps the last stop
    // from showing a half-updated list.
    await app.page.getByText('Not sent').waitFor({ state: 'detached' })
    await app.stop('list')
  },
} satisfies Tour
