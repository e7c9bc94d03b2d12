import type { Tour } from '#tour'

export default {
  async 'reading a page'(app) {
    await app.signIn('student')
    await app.openActivity('Using the microscope')
    await app.see('In five steps')
    await app.stop('page')
    await app.click('Info')
    await app.stop('menu')
  },
} satisfies Tour
