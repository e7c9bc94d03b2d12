import type { Tour } from '#tour'

export const onlyWidth = 400

/** German has the longest words, and Arabic is written from right to left. */
export const languages = ['de', 'ar']

export default {
  async 'the main screens in other languages'(app) {
    // The site's add-on has no Arabic texts, so the request for them fails.
    app.expectError(/remoteaddons.*lang/)
    await app.start()
    await app.find('Site address')
    await app.stop('address')
    await app.fill('Site address', app.site.url)
    await app.press('Enter')
    await app.find('Username')
    await app.stop('credentials')
    await app.back()
    await app.signIn('student')
    await app.find('Introduction to Biology')
    await app.stop('dashboard')

    await app.click('Introduction to Biology')
    await app.find('All sections')
    await app.stop('course')
    await app.click('1. Cells')
    // Waits for the section itself, since the list of sections also names the quiz, in a restriction.
    await app.see('Using the microscope')
    await app.click('Parts of a cell')
    await app.stop('quiz')
    await app.click('Attempt quiz now', 'The mitochondrion')
    await app.stop('quiz page')

    await app.openActivity('Lab report: osmosis')
    await app.see('Extension due date')
    await app.stop('assignment')

    await app.menu('Settings')
    await app.stop('settings')
    await app.click('General')
    await app.stop('general settings')
  },
} satisfies Tour
