/*
 * Drives the quiz screens in browser tests and reads back what reached the practice site. Tests
 * find a question by its slot, answer it, move on with the page's buttons and submit, after which
 * the stored attempt can be compared with what was entered. The helpers that press or type act on
 * the visible screen, so a test has to open the attempt first.
 */
import { expect } from 'vitest'
import { page } from 'vitest/browser'
import type { setUpActivityTests } from '@/testing/activity'
import { practiceSite } from '@/testing/practice-site'
import { button, shownText, waitForState } from '@/testing/screens'

type App = ReturnType<typeof setUpActivityTests>

export const modules = {
  cell: 113,
  sequential: 213,
  everyType: 1131,
  interactive: 1132,
  timed: 1133,
  supervised: 1134,
}
export const process = 'mod_quiz_process_attempt'

export const see = (text: string | RegExp) => expect.element(shownText(text).first()).toBeVisible()

/** The card of a slot on the visible screen. */
export function card(slot: number) {
  const selector = `#qxa-mod_quiz-question-${slot}`
  // Several elements in the document can match the selector, so the first visible one is taken.
  const find = () => [...document.querySelectorAll(selector)].find((each) => each.checkVisibility())
  // Polls until the card is visible, then looks it up again, because the poll passes on no
  // element.
  return expect
    .poll(find)
    .toBeDefined()
    .then(() => page.elementLocator(find() as Element))
}

export async function type(slot: number, text: string) {
  await (await card(slot)).getByRole('textbox').fill(text)
}

export async function press(...names: string[]) {
  // Names are pressed strictly in order; where several visible buttons share one, the last is
  // taken.
  for (const name of names) await button(name).visible().last().click()
}

/** Presses "Next" and waits for the page that has this slot, or else for the summary. */
export async function next(slot?: number) {
  await press('Next')
  if (slot) await card(slot)
  else await expect.element(shownText('Summary of attempt')).toBeVisible()
}

export async function download(app: App, moduleId: number, single = true) {
  const module = await app.findModule(moduleId)
  const site = await app.qx.$qxSitesManager.getSite()
  const at = { module, courseId: Number(module.course), site }
  await app.qx.$qxaModQuizPrefetchHandler.prefetch(at, single)
}

export async function submit(app: App, endsAt = 'site.mod_quiz-review') {
  await press('Submit all and finish', 'OK')
  await waitForState(app.qx, endsAt)
}

/** The site's first attempt, with the response to each slot. */
export async function attemptOnSite() {
  const [attempt] = (await practiceSite.state()).quizAttempts
  // Throws when the site has no attempt yet.
  return { ...attempt, responses: attempt.usage.slots.map(({ response }) => response) }
}
