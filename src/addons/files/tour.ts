/*
 * Walks through the files screens as a user would, with named stops on the way: browsing both
 * roots, uploading with failures, and capturing media. The steps of a tour build on each other,
 * since each acts on the screen that the one before has left.
 */
import type { Tour } from '#tour'

export default {
  async 'browsing private and site files'(app) {
    await app.signIn('student')
    await app.menu('My files')
    await app.stop('index')
    await app.click(/^Site files/)
    await app.stop('site files')
    await app.click('Introduction to Biology')
    await app.stop('course')
    await app.menu('My files')
    await app.click(/^Private files/)
    await app.stop('private files')
    await app.click('Drawings', 'Download: Leaf.jpg')
    await app.see('Downloaded')
    await app.stop('folder')
  },

  async 'uploading, with a failure and a file that is too large'(app) {
    // The limit is 1,048,576 bytes. The file picked below has one byte more, the least that
    // exceeds it.
    app.site.state.settings.usermaxuploadfilesize = 1024 * 1024
    await app.signIn('teacher')
    await app.menu('My files')
    await app.click(/^Private files/)
    await app.stop('empty')
    await app.click('Upload a file')
    await app.stop('picker sheet')
    await app.pickFile('Lecture.mp4', Buffer.alloc(1024 * 1024 + 1))
    await app.see('is too large')
    await app.stop('too large')
    await app.click('OK')

    app.expectError(/503/)
    // With `times: 1` the fault is used up by the first attempt.
    app.site.faults.push({ on: 'upload.php', status: 503, times: 1 })
    await app.pickFile('Marking scheme.txt')
    await app.find('Retry')
    await app.stop('retry')
    // Holding the request keeps the upload unfinished while the progress is looked at;
    // `clearFaults` then lets it go on.
    app.site.faults.push({ on: 'upload.php', hold: true })
    await app.click('Retry')
    await app.see(/^Uploading: /)
    await app.stop('progress', { loading: true })
    app.site.clearFaults()
    await app.click('OK')
    await app.see('Marking scheme.txt')
  },

  async 'taking a picture and recording'(app) {
    await app.signIn('student')
    await app.menu('My files')
    await app.click(/^Private files/, 'Upload a file', 'Camera')
    // The selector matches the button only once it is enabled, so the click waits until capturing
    // can start.
    await app.page.locator('.qx-capture-action[aria-disabled=false]').click()
    await app.find('Done')
    await app.stop('picture')
    await app.click('Done', 'OK')

    for (const kind of ['Audio', 'Video']) {
      await app.click('Upload a file', kind)
      await app.page.locator('.qx-capture-action[aria-disabled=false]').click()
      // Lets the recording run for a second before it is stopped.
      await app.see('00:00:01')
      await app.stop(`recording ${kind}`)
      await app.click('Stop recording')
      await app.find('Done')
      await app.stop(`recorded ${kind}`)
      await app.click('Done', 'OK')
    }
    await app.see(/^video_\d+/)
    await app.stop('captured files')
  },
} satisfies Tour
