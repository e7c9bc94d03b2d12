/*
 * Drives the gallery through its groups and through the interactions that need several steps. Each
 * tour starts at `gallery.html` by itself, so none depends on another. Along the way it halts at
 * named stops, and the editor tours end by checking that the post went through.
 */
import { readdirSync } from 'node:fs'
import { parse } from 'node:path'
import type { Tour } from '#tour'

/**
 * Read from the folder, so a new group joins the tour by itself; 'menu.vue' gives 'menu', the text
 * that is clicked below.
 */
const groups = readdirSync(new URL('groups', import.meta.url)).map((file) => parse(file).name)

export default {
  async 'every group'(app) {
    // The hostile sample text has an image with this source.
    app.expectError(/404.*\/x\)$/)
    await app.start('gallery.html')
    await app.find(groups[0])
    await app.stop('index')
    for (const group of groups) {
      await app.click(group)
      // The stop must not happen while the index is still showing.
      await app.page.waitForURL(/gallery\/group/)
      // Several groups show a spinner as one of their examples.
      await app.stop(group, { loading: true })
      // The next group can only be clicked on the index.
      await app.page.goBack()
    }
  },

  async 'dialogs, the context menu and the split view'(app) {
    await app.start('gallery.html')
    await app.click('dialogs')
    for (const dialog of ['Message', 'Confirmation with a title', 'Prompt', 'No connection']) {
      await app.click(dialog)
      await app.stop(`dialog ${dialog}`)
      await app.press('Escape')
    }
    await app.back()

    await app.click('menu', 'Forum')
    await app.stop('context menu')
    await app.press('Escape')
    await app.back()

    await app.click('split-view', 'Open a list')
    await app.stop('split view')
  },

  async 'the rich text editor'(app) {
    await app.start('gallery.html')
    await app.click('editor', 'Post')
    await app.stop('editor with an error')
    await app.page.keyboard.type('Frogs lay their eggs in ')
    await app.click('Bold')
    await app.page.keyboard.type('March')
    // Selects back to the start of the line, so that the link has text to apply to.
    await app.press('Shift+Home')
    await app.click('Link')
    await app.fill('Web address', 'ponds.example/frogs')
    await app.stop('editor link dialog')
    await app.press('Enter')
    if (!app.isWide) await app.click('More formatting')
    await app.stop('editor in use')
    await app.click('HTML source')
    await app.stop('editor source')
    await app.click('HTML source', 'Maximise')
    await app.stop('editor maximised')
    await app.press('Escape')
    await app.click('Post')
    await app.see('Posted')
  },

  async 'the editor when its code cannot be loaded'(app) {
    app.expectError(/RichEditor/)
    // Has to be in place before the page asks for the editor's code, since a route only catches
    // later requests. The tour then types into a plain textarea.
    await app.page.route(/\/RichEditor-.*\.js$/, (route) => route.abort())
    await app.start('gallery.html')
    await app.click('editor')
    await app.page.locator('textarea#reply').fill('Frogs lay their eggs in March')
    await app.stop('editor fallback')
    await app.click('Post')
    await app.see('Posted')
  },
} satisfies Tour
