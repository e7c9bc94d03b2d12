import { readFile } from 'node:fs/promises'
import type { Tour } from '#tour'

export default {
  async 'the own profile, its details and a new picture'(app) {
    await app.signIn('student')
    await app.menu('Maya Lindqvist')
    await app.stop('own profile')
    await app.click('Details')
    await app.see('Millbrook School')
    await app.stop('details')
    await app.back()

    const picture = app.page.locator('.portrait img')
    const before = await picture.getAttribute('src')
    await app.click('New picture')
    await app.pickFile('leaf.jpg', await readFile('practice-site/assets/leaf.jpg'))
    await picture.and(app.page.locator(`:not([src="${before}"])`)).waitFor()
    await app.stop('new picture')
  },
} satisfies Tour
