/*
 * Walks through the question gallery like a user, pausing at named stops. The first tour answers
 * and finishes one question type after another, then shows types that it leaves unanswered; the
 * second checks answers while the attempt is still open. Each begins with `openQuestions`, so
 * neither depends on the other.
 */
import type { Tour, Visitor } from '#tour'

async function openQuestions(app: Visitor) {
  await app.start('gallery.html')
  await app.click('questions')
}

/**
 * Makes two stops per type, such as "match" before finishing and "match review" after it. The type
 * is selected first, because `answer` works on the controls of the question shown.
 */
async function answerAndReview(app: Visitor, type: string, answer: () => Promise<void>) {
  await app.select('Type', type)
  await answer()
  await app.stop(type)
  await app.click('Finish')
  await app.stop(`${type} review`)
}

export default {
  async 'answering and reviewing each kind of question'(app) {
    await openQuestions(app)
    await answerAndReview(app, 'multichoice', () =>
      app.click('The nucleus', 'A cell wall', 'A cell membrane'),
    )
    await answerAndReview(app, 'shortanswer', () =>
      app.page.getByRole('textbox').first().fill('chlorophyll'),
    )
    await answerAndReview(app, 'match', async () => {
      await app.select('Nucleus', 'Holds the genes')
      await app.select('Ribosome', 'Absorbs light')
    })
    await answerAndReview(app, 'gapselect', async () => {
      await app.select('Blank 1', 'carbon dioxide')
      await app.select('Blank 2', 'oxygen')
    })
    await answerAndReview(app, 'multianswer', async () => {
      await app.fill('Answer 1', 'iodine')
      await app.select('Answer 2', 'strongest')
      await app.click('keep air bubbles out', 'ribosomes')
    })
    // Relies on the `multianswer` review still being open from the step before.
    await app.page.getByTitle('Feedback').last().click()
    await app.stop('feedback of one field')
    await app.press('Escape')
    await answerAndReview(app, 'essay', async () => {
      const fields = app.page.getByRole('textbox', { name: 'Answer' })
      // Positions count from 0, so this waits for a third field before the first two are filled.
      await fields.nth(2).waitFor()
      await fields.nth(0).fill('Its cells lose water to the salt water.')
      await fields.nth(1).fill('Peel the skin\nAdd a drop of iodine')
    })
    // These types get one stop each, with no answer and no "Finish".
    for (const type of ['description', 'randomsamatch', 'formula']) {
      await app.select('Type', type)
      await app.stop(type)
    }
  },

  async 'checking an answer during the attempt'(app) {
    await openQuestions(app)
    await app.select('Type', 'truefalse')
    await app.select('Behaviour', 'immediatecbm')
    // No certainty is chosen before "Check", which is what brings up the message expected next.
    await app.click('False', 'Check')
    await app.see('Please select a certainty.')
    await app.stop('certainty')

    await app.select('Behaviour', 'interactive')
    await app.select('Type', 'calculated')
    await app.fill('Answer', '4,5')
    await app.click('Check')
    await app.see('One millimetre is 1000 µm.')
    await app.stop('try again')
  },
} satisfies Tour
