/*
 * Describes random work on one survey for a soak test: a user submits it through the sync, or
 * answers it on another device straight at the site. Each set of answers carries a fresh mark as
 * its text for q8, and `find` looks for that mark to tell whose answers the site holds.
 */
import type { SoakKind } from '@/testing/soak/kind'
import { qxaModSurveyAnswersStore } from './offline'

const courseid = 2
const moduleId = 135
const choiceKeys = ['q2', 'qP2', 'q3', 'qP3', 'q5', 'q6', 'q7']
const textKey = 'q8'

const surveys: SoakKind<{ surveyid: number }> = {
  name: 'survey',
  writes: ['mod_survey_submit_answers'],
  stores: [qxaModSurveyAnswersStore],

  prepare: ({ qx }) => qx.$qxaModSurvey.getSurvey(courseid, moduleId),

  async act({ qx, userid, random, mark: newMark, save }) {
    const { $qxaModSurvey: surveys, $qxaModSurveySync: sync } = qx
    const { id: surveyid, name, surveydone } = await surveys.getSurvey(courseid, moduleId)
    const item = { instance: surveyid, courseid, userid }
    // Once the survey is answered, its screen shows no form.
    if (surveydone || (await qx.$qxaModSurveyOffline.answers.has({ surveyid, userid }))) {
      // There is nothing new to fill in, but answers that still wait get another chance to be
      // sent.
      return sync.sync(item)
    }
    const mark = newMark()
    const answers = [
      ...choiceKeys.map((key) => ({ key, value: String(random.int(1, 3)) })),
      { key: textKey, value: mark },
    ]
    const warnsAt = { component: sync.component, id: sync.warningsIdOf(item) }
    const work = { mark, data: { surveyid }, slot: sync.idOf(item), warnsAt }
    if (await save(work, () => sync.submitAnswers(item, name, answers))) {
      // The cached list still has the `surveydone` from before the submit.
      await surveys.invalidateSurveyData(courseid)
    }
  },

  /** The user answers on another device, but not after this one: the site does not tell whose answers it has. */
  async elsewhere({ random, mark: newMark, pieces, signIn, write }, state) {
    const writer = await signIn(random.pick(['student', 'teacher']))
    if (pieces.some(({ userid }) => userid === writer.userid)) return
    const [{ id: surveyid }] = state.surveys
    const mark = newMark()
    // Has the form that `SurveySync.idOf` gives, so work from both devices for one user and survey
    // falls into the same slot.
    const slot = `${surveyid}#${writer.userid}`
    const warnsAt = { component: '', id: '' }
    const answers = [{ key: textKey, value: mark }]
    await write(writer, { mark, data: { surveyid }, slot, warnsAt }, () =>
      writer.call('mod_survey_submit_answers', { surveyid, answers }),
    )
  },

  // A user who has not answered has no entry in `answers`, hence the optional access.
  find: ({ mark, userid, data }, state) =>
    state.surveys.filter(
      ({ id, answers }) => id === data.surveyid && answers[userid]?.[textKey] === mark,
    ),
}

export default [surveys]
