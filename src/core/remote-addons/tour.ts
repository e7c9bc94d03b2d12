import type { Tour } from '#tour'

export default {
  async "the practice site's add-on"(app) {
    await app.signIn('student')
    await app.menu('Pond watch')
    await app.click(/One more: Frog/)
    await app.stop('pond watch')
  },
} satisfies Tour
