/*
 * Runs drag questions in a real browser as a user would, by click, key and resize, and checks the
 * hidden form fields. `open` builds a form around a practice question, optionally with saved
 * answers or altered HTML, and keeps it in the shared `form`, which the helpers below read. A test
 * therefore calls `open` first, then acts through `tap`, `mark` or the keyboard, and compares
 * `fields` or the labels on screen. One table takes three questions through the same cycle of
 * answering, storing, grading and review; the other groups cover drops, markers and images that
 * fail to load.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { Services } from '@/kernel/services'
import { removeQuestionPrefix } from '@/core/components/question/answers'
import { bootForTest } from '@/testing/boot'
import { practiceSite } from '@/testing/practice-site'
import { QuestionForm } from '@/testing/questions'
import { forgetSites, signIn } from '@/testing/signed-in'
import { bank } from '../../../../practice-site/questions/index.ts'
import { findAll } from './markup'

type Name = 'transport' | 'plantCell' | 'frogYear' | 'pondLife'
type Fields = Record<string, string>

/** A taller viewport would be scaled down by the test runner, and click positions with it. */
const windowHeight = 700

let qx: Services
let form: QuestionForm

// Every test starts signed in, in English and at the same size, because labels such as "Gap 1" and
// the expected pixel sizes depend on these.
beforeEach(async () => {
  await page.viewport(800, windowHeight)
  qx = bootForTest()
  await qx.$qxLang.changeCurrentLanguage('en')
  await signIn(qx)
})
afterEach(async () => {
  vi.restoreAllMocks()
  await forgetSites(qx)
})

interface Opening {
  saved?: Fields
  offline?: boolean
  /** Replaces a piece of the site's HTML. */
  replace?: [string | RegExp, string]
}

/**
 * The replacement runs on the question's HTML before it is shown, and also reaches the data
 * embedded there, such as `"group":1`. Without a `g` flag only the first occurrence changes, and
 * `$1` or `$&` in the new text are expanded.
 */
async function open(name: Name, { saved = {}, offline, replace }: Opening = {}) {
  form = new QuestionForm(qx, [bank[name]], { offline })
  form.usage.slots[0].response = saved
  if (replace) form.alter = (question) => ({ ...question, html: question.html.replace(...replace) })
  await form.show()
}

const section = () => form.slot().element() as HTMLElement
/**
 * Reads the page at once without waiting, so a test that starts with it needs `whenDrawn` first.
 * Clicks through `control` wait by themselves.
 */
const find = (selector: string) => findAll(section(), selector)
/**
 * A string has to match the whole accessible name: "Gap 1" finds only the empty gap, since a
 * filled one is called "Gap 1: xylem".
 */
const control = (name: string | RegExp) => form.slot().getByRole('button', { name, exact: true })
const picture = () => control(/^A pond/)
const whenDrawn = () => expect.poll(() => find('.drag, .dragitem').length).toBeGreaterThan(0)
const dropLabels = () => find('.drop, .dropzone').map(({ ariaLabel }) => ariaLabel)
const markerLabels = () => find('.qxa-drag-markers > *').map(({ ariaLabel }) => ariaLabel)

async function tap(...names: (string | RegExp)[]) {
  for (const name of names) await control(name).click()
}

/**
 * `x` and `y` are shown pixels. They equal the stored ones only while the picture has its natural
 * size.
 */
async function mark(name: string | RegExp, x: number, y: number) {
  await tap(name)
  // A click reports whole pixels, so the picture has to begin on one.
  section().style.translate = ''
  // Measured after the earlier shift is cleared, or that shift would be counted in. A left edge at
  // 20.25 is then moved by -0.25px.
  const { left, top } = picture().element().getBoundingClientRect()
  section().style.translate = `${-(left % 1)}px ${-(top % 1)}px`
  await picture().click({ position: { x, y } })
}

/**
 * The sequence check is left out, as it is no part of the answer.
 */
function fields(): Fields {
  const entries = Object.entries(form.answers).map(([name, value]) => {
    return [removeQuestionPrefix(name), value]
  })
  return Object.fromEntries(entries.filter(([name]) => name !== ':sequencecheck'))
}

/** Where an element's top left corner stands, in the background's natural pixels. */
function pointOf(element: Element): number[] {
  const image = find('.dropbackground')[0] as HTMLImageElement
  const [box, frame] = [element.getBoundingClientRect(), image.getBoundingClientRect()]
  const scale = frame.width / image.naturalWidth
  // At half size, an offset of 37 shown pixels gives 74.
  return [box.x - frame.x, box.y - frame.y].map((shown) => Math.round(shown / scale))
}

/**
 * While hidden the area has no width, so the renderer skips fitting. Two frames let its delayed
 * callback run in that state; showing the section again is what has to trigger the fit.
 */
async function resizeWhileCovered(width: number) {
  const covered = section()
  covered.style.display = 'none'
  await page.viewport(width, windowHeight)
  await new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(resolve)))
  covered.style.display = ''
}

// Each row gives a question, the steps that answer it and the fields expected. Choices are
// numbered within their group, so "xylem" and "dead" are both 1. Marker fields list the points of
// one choice, joined by semicolons.
describe.each<[Name, () => Promise<void>, Fields]>([
  [
    'transport',
    () =>
      tap(
        'xylem',
        'Gap 1',
        'dead',
        'Gap 2',
        'phloem',
        'Gap 3',
        'living',
        'Gap 4',
        'living',
        'Gap 5',
      ),
    { p1: '1', p2: '1', p3: '2', p4: '2', p5: '2' },
  ],
  [
    'frogYear',
    () => tap('Frogspawn', 'March', 'Tadpole', 'May', 'Frog', 'August'),
    { p1: '2', p2: '3', p3: '1' },
  ],
  [
    'pondLife',
    async () => {
      await mark('Vertebrate', 240, 210)
      await mark('Vertebrate', 430, 250)
      await mark('Mollusc', 350, 340)
      await mark('Plant', 80, 300)
    },
    { c1: '240,210;430,250', c2: '350,340', c3: '80,300' },
  ],
])('%s', (name, answer, expected) => {
  const shown = () => [...dropLabels(), ...markerLabels()]

  test('is answered, stored offline, found as it was left, graded and reviewed', async () => {
    await open(name, { offline: true })
    await answer()
    // Kept before storing, so that the redrawn question and its review can be compared with what
    // the user saw.
    const answered = shown()
    expect(fields()).toEqual(expected)
    expect(await form.store()).toEqual(['complete'])

    await form.show()
    await expect.poll(shown).toEqual(answered)
    expect(fields()).toEqual(expected)

    await form.finish()
    expect(form.usage.slots[0].state).toBe('gradedright')
    await expect.poll(shown).toEqual(answered)
    // In a review a click on a placed item must select nothing and leave no button or hint behind.
    await page.elementLocator(find('.placed, .dragitem.item0')[0]).click()
    expect(find('[role=button], .selected, .beingdragged, .qxa-drag-hint')).toEqual([])
  })

  test('aborts when the site sends no area', async () => {
    vi.spyOn(qx.$qxUtil, 'showErrorModal').mockReturnValue(undefined as never)
    // Renaming the class makes the reader find no area and return nothing.
    await open(name, { replace: [/ddarea|answercontainer/, 'other'] })
    expect(form.abort).toHaveBeenCalledOnce()
  })
})

describe('drops', () => {
  test('a moved drag empties its gap, displaces another, and goes home by the tray', async () => {
    await open('transport', { saved: { p1: '1', p3: '2' } })
    await tap('Gap 1: xylem', 'Gap 3: phloem')
    expect(fields()).toMatchObject({ p1: '0', p3: '1' })
    await tap('phloem', 'Gap 1', 'Gap 3: xylem')
    // A click near the tray's corner hits the tray itself and not an item in it.
    await page.elementLocator(find('.answercontainer')[0]).click({ position: { x: 4, y: 4 } })
    expect(fields()).toMatchObject({ p1: '2', p3: '0' })
  })

  test('a gap of another group keeps the selection; a zone of another group clears it', async () => {
    await open('transport')
    // "Gap 2" refuses the word but leaves it selected, so "Gap 1" still receives it.
    await tap('xylem', 'Gap 2', 'Gap 1')
    expect(fields()).toMatchObject({ p1: '1', p2: '0' })

    await open('frogYear', { replace: ['"group":1', '"group":2'] })
    // "March" refuses the item and clears the selection, so the tap on "May" places nothing.
    await tap('Frog', 'March', 'May')
    expect(fields()).toEqual({ p1: '0', p2: '0', p3: '0' })
  })

  // Both places claim choice 1, but only one drag exists. The text question empties the second
  // field, while the image question leaves its value alone.
  test.each<[Name, string]>([
    ['transport', '0'],
    ['frogYear', '1'],
  ])('in %s a saved choice without a free drag becomes "%s"', async (name, value) => {
    await open(name, { saved: { p1: '1', p3: '1' } })
    await whenDrawn()
    expect(find('.placed')).toHaveLength(1)
    expect(fields()).toMatchObject({ p1: '1', p3: value })
  })

  test('an item whose word is a link can be placed, and stays in the quiz', async () => {
    // Puts a link around the word. Were it kept, a tap would follow it and leave the quiz.
    await open('transport', { replace: [/>(\s*xylem\s*)</, '><a href="https://a.org/">$1</a><'] })
    await tap('xylem', 'Gap 1')
    expect(fields().p1).toBe('1')
    expect(find('a')).toEqual([])
  })

  test('a gap in a table cell is as wide as elsewhere', async () => {
    // `$&` stands for the matched gap, which thus moves into the cell unchanged.
    const cell = '<table><tr><td>Wood</td><td>$&</td></tr></table>'
    await open('transport', { replace: [/<span class="[^"]*place1 .*?<\/span>/s, cell] })
    await whenDrawn()
    const [inCell, inText] = ['.place1', '.place3'].map((gap) => find(gap)[0].offsetWidth)
    expect(inCell).toBe(inText)
    expect(inCell).toBeGreaterThan(40)
  })

  test('the keyboard is led to the first free gap, and takes an item back', async () => {
    await open('transport', { saved: { p2: '1' } })
    await whenDrawn()
    ;(control('living').element() as HTMLElement).focus()
    // The first Enter selects the word and moves the focus to gap 4, because gap 2 is already
    // filled. The second one drops it there.
    await userEvent.keyboard('{Enter}{Enter}')
    expect(fields().p4).toBe('2')
    await userEvent.keyboard('{Delete}')
    expect(fields().p4).toBe('0')
  })

  test('zones and their drags follow a resize that happens while the page is covered', async () => {
    await open('frogYear', { saved: { p2: '3' } })
    const size = () => find('.place2').map((zone) => [zone.offsetWidth, zone.offsetHeight])[0]
    await expect.poll(size).toEqual([121, 90])
    await resizeWhileCovered(320)
    await expect.poll(size).toEqual([62, 46])
    // The picture has shrunk to about half, yet the drag keeps its position in natural pixels.
    expect(pointOf(find('.placed')[0])).toEqual([258, 90])
    expect(fields().p2).toBe('3')
  })

  test('zones at the edge of a small picture stay apart', async () => {
    await page.viewport(320, windowHeight)
    // The pattern has one group, so `$1570` means group 1 followed by "570". The two zones end up
    // 90 natural pixels apart.
    await open('frogYear', { replace: [/258,90(.*?)466,90/s, '480,90$1570,90'] })
    await tap('Frog', 'May', 'Tadpole', 'August')
    expect(fields()).toMatchObject({ p2: '1', p3: '3' })
    expect(['.place2', '.place3'].map((place) => pointOf(find(place)[0]))).toEqual([
      [480, 90],
      [570, 90],
    ])
  })
})

describe('markers', () => {
  test('only the moved marker changes, at any scale and after the page was covered', async () => {
    await open('pondLife', { saved: { c1: '75,75;301,99.5;433,251' } })
    await whenDrawn()
    // Selecting markers and letting them go again must not alter a value.
    await tap('Vertebrate at 433, 251', 'Mollusc', 'Mollusc')
    await resizeWhileCovered(320)
    expect(pointOf(find('.item2')[0])).toEqual([433, 251])
    // The picture is now at half size, so 37,120 is stored as 74,240. The moved point goes to the
    // end, and 99.5 stays unrounded because its marker was not touched.
    await mark('Vertebrate at 75, 75', 37, 120)
    expect(fields()).toEqual({ c1: '301,99.5;433,251;74,240', c2: '', c3: '' })
  })

  test('a choice offers as many markers as it has, and the tray takes one back', async () => {
    await open('pondLife')
    await mark('Mollusc', 100, 100)
    await expect.element(control('Mollusc')).toHaveAttribute('aria-disabled', 'true')
    await tap('Mollusc at 100, 100', 'Mollusc')
    expect(fields().c2).toBe('')
  })

  test('the keyboard drops a marker in the middle, moves it and takes it back', async () => {
    await open('pondLife')
    await whenDrawn()
    ;(control('Plant').element() as HTMLElement).focus()
    await userEvent.keyboard('{Enter}{Enter}{ArrowLeft}{ArrowLeft}{Shift>}{ArrowDown}{/Shift}')
    expect(fields().c3).toBe('300,201')
    await userEvent.keyboard('{Delete}')
    expect(fields().c3).toBe('')
    // The focused marker is gone, so the focus has to return to its item in the tray.
    await expect.element(control('Plant')).toHaveFocus()
  })

  // `click()` reports 0,0 as its position, which the renderer takes as no position at all.
  test('a press without a position, such as that of a screen reader, drops in the middle', async () => {
    await open('pondLife')
    await whenDrawn()
    ;(find('.draghome')[0] as HTMLElement).click()
    ;(picture().element() as HTMLElement).click()
    expect(fields().c1).toMatch(/^\d+,\d+$/)
  })

  test('a review draws the missed zones, whose sanitised labels light them up', async () => {
    const hostile = '"markertext":"<img src=data:, onerror=alert(1)>Mollusc"'
    await open('pondLife', {
      saved: { c1: '240,210;600,50' },
      replace: ['"markertext":"Mollusc"', hostile],
    })
    await form.finish()
    await expect.element(control('Mollusc')).toBeVisible()
    // Not by `tap`, whose answer may come after the zone has faded again.
    ;(control('Mollusc').element() as HTMLElement).click()
    // Has to be read within the two seconds of the flash. Only the rectangle, whose label was
    // pressed, is opaque.
    const shapes = find('.dropzones svg > *').map((shape) => {
      return [shape.localName, shape.getAttribute('fill'), shape.getAttribute('fill-opacity')]
    })
    expect(shapes).toEqual([
      ['circle', '#FFFFFF', '0.5'],
      ['rect', '#B0C4DE', '1'],
      ['polygon', '#DCDCDC', '0.5'],
    ])
    expect(find('[onerror]')).toEqual([])
    // One of the four expected markers is right: 240,210 hits, 600,50 misses.
    expect(form.usage.slots[0].fraction).toBe(0.25)
    await expect.element(form.slot().getByText(/wrong place: Vertebrate/)).toBeVisible()
  })
})

test('a background drawing without a width of its own is shown', async () => {
  const drawing = `<svg xmlns='http://www.w3.org/2000/svg' viewBox='0 0 8 4'/>`
  const address = `data:image/svg+xml,${encodeURIComponent(drawing)}`
  await open('pondLife', { replace: [/src="[^"]*svg"/, `src="${address}"`] })
  await whenDrawn()
  const [{ offsetWidth, offsetHeight }] = find('.dropbackground')
  // The viewBox is 8 by 4, so the height must be half the width.
  expect([offsetWidth > 200, offsetHeight]).toEqual([true, Math.round(offsetWidth / 2)])
})

describe('a missing image', () => {
  const missing = () => `src="${practiceSite.url}/webservice/pluginfile.php/1/question/gone.png"`

  // The inputs must keep the saved answer even though nothing can be drawn, or submitting the form
  // would lose it.
  test.each<[Name, Fields, boolean]>([
    ['plantCell', { p1: '1', p2: '3', p3: '0', p4: '0' }, true],
    ['pondLife', { c1: '75,75', c2: '', c3: '' }, true],
    ['pondLife', { c1: '75,75', c2: '', c3: '' }, false],
  ])('behind %s gives a notice and keeps %j (downloads: %s)', async (name, saved, canDownload) => {
    const site = await qx.$qxSitesManager.getSite()
    vi.spyOn(site, 'canDownloadFiles').mockReturnValue(canDownload)
    await open(name, { saved, replace: [/src="[^"]*svg"/, missing()] })
    await expect.element(form.slot().getByText(/image could not be loaded/)).toBeVisible()
    expect(fields()).toEqual(saved)
    expect(form.abort).not.toHaveBeenCalled()
  })

  test('of an item is replaced by its description', async () => {
    await open('frogYear', { replace: [/src="[^"]*tadpole.svg"/, missing()] })
    await tap('Tadpole', 'May')
    await expect.element(control('May: Tadpole')).toHaveTextContent('Tadpole')
    await expect.element(form.slot().getByText('Try again')).toBeVisible()
  })

  test('is fetched once more by "Try again", and the answer is still there', async () => {
    const choose = vi.spyOn(qx.$qxFilepool, 'getUrlByUrl').mockResolvedValue('/gone.png')
    await open('pondLife', { saved: { c1: '75,75' }, replace: [/src="[^"]*svg"/, missing()] })
    const retry = form.slot().getByText('Try again')
    await expect.element(retry).toBeVisible()
    // Changed before the click, so that only the second fetch finds the image.
    choose.mockResolvedValue('/practice-site/assets/pond-life.svg')
    await retry.click()
    await expect.element(control('Vertebrate at 75, 75')).toBeVisible()
    expect(fields().c1).toBe('75,75')
  })
})
