import type { Tour } from '#tour'

export default {
  async 'playing a SCORM package'(app) {
    const sco = app.page.frameLocator('.qxa-scorm-stage iframe').frameLocator('iframe')
    const slides = sco.frameLocator('frame')
    await app.signIn('student')
    await app.openActivity('Safe in the laboratory')
    await app.see('Final check')
    await app.stop('index')
    await app.click('Enter')
    await slides.getByText('Rule 1 of 3').waitFor()
    await app.stop('player')

    await app.goOffline()
    for (let rule = 0; rule < 3; rule++) await slides.getByText('Got it').click()
    await app.click('Next')
    await sco.getByText('Know the signs').waitFor()
    await app.click('Next')
    await sco.getByText('Stay calm').waitFor()
    await app.click('Contents')
    await app.stop('contents')
    await app.click(/Final check/)
    await sco.getByText('Before filling it').click()
    await app.back()
    await app.see(/has offline data/)
    await app.stop('waiting')

    await app.goOnline()
    await app.back()
    await app.click('Safe in the laboratory')
    await app.see('Grade reported')
    await app.stop('passed')
    const { attempts } = app.site.state.scorms[0]
    if (attempts[3][1][5]['cmi.core.lesson_status'] !== 'passed' || attempts[3][2]) {
      throw new Error(`The site has not got one passed attempt: ${JSON.stringify(attempts)}`)
    }
  },
} satisfies Tour
