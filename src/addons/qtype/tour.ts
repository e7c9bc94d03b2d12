import type { Tour, Visitor } from '#tour'

async function openQuestion(app: Visitor, type: string) {
  await app.start('gallery.html')
  await app.click('questions')
  await app.select('Type', type)
}

const control = (app: Visitor, name: string | RegExp) =>
  app.page.getByRole('button', { name, exact: true })

async function tap(app: Visitor, ...names: string[]) {
  for (const name of names) await control(app, name).click()
}

/** Drags with a finger, which the browser must not take for scrolling. */
async function swipe(app: Visitor, from: string, to: string) {
  const centreOf = (name: string) =>
    control(app, name).evaluate((element) => {
      const { x, y, width, height } = element.getBoundingClientRect()
      return { x: x + width / 2, y: y + height / 2 }
    })
  const [start, end] = [await centreOf(from), await centreOf(to)]
  const devtools = await app.page.context().newCDPSession(app.page)
  await devtools.send('Input.dispatchTouchEvent', { type: 'touchStart', touchPoints: [start] })
  await devtools.send('Input.dispatchTouchEvent', { type: 'touchMove', touchPoints: [end] })
  await devtools.send('Input.dispatchTouchEvent', { type: 'touchEnd', touchPoints: [] })
  await control(app, `${to}: ${from}`).waitFor()
}

/** Taps a marker, then a point of the picture in its natural pixels. */
async function mark(app: Visitor, name: string, x: number, y: number) {
  await tap(app, name)
  const picture = control(app, /^A pond/)
  const scale = await picture.evaluate(
    (image: HTMLImageElement) => image.width / image.naturalWidth,
  )
  await picture.click({ position: { x: x * scale, y: y * scale } })
}

export default {
  async 'dragging words into a text'(app) {
    await openQuestion(app, 'ddwtos')
    await app.keyboard.activate(/^xylem/)
    await app.keyboard.expectFocus(/^Gap 1$/)
    await app.press('Enter')
    await control(app, 'living').dragTo(control(app, 'Gap 2'))
    await swipe(app, 'living', 'Gap 4')
    await tap(app, 'phloem')
    await app.stop('into text')
    await app.click('Finish')
    await app.stop('into text review')
  },

  async 'dragging labels and pictures onto an image'(app) {
    await openQuestion(app, 'ddimageortext')
    await control(app, 'Tadpole').dragTo(control(app, 'May'))
    await tap(app, 'Frog', 'August')
    await app.stop('pictures onto an image')
    await tap(
      app,
      'Nucleus',
      'The large purple ball',
      'Chloroplast',
      'A small green oval',
      'Vacuole',
    )
    await app.stop('labels onto an image')
    await app.click('Finish')
    await app.stop('onto an image review')
  },

  async 'placing markers'(app) {
    await openQuestion(app, 'ddmarker')
    await mark(app, 'Vertebrate', 240, 210)
    await mark(app, 'Plant', 600, 60)
    await tap(app, 'Mollusc')
    await app.stop('markers')
    await app.click('Finish')
    await app.stop('markers review')
  },
} satisfies Tour
