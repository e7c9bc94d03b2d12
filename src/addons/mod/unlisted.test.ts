/*
 * Checks for four activity types that work kept on the device survives when its module becomes
 * hidden. Each case gives the module's id, a function that returns its sync service and a `keep`
 * that stores one piece of unsent work. One test body then runs the cases: it stores the work,
 * hides the module, syncs, and looks at the warnings and the waiting list.
 */
import { expect, test } from 'vitest'
import { setUpActivityTests } from '@/testing/activity'
import { practiceSite } from '@/testing/practice-site'

const app = setUpActivityTests()
const maya = 3

const cases = {
  assignment: {
    moduleId: 221,
    sync: () => app.qx.$qxaModAssignSync,
    async keep() {
      await app.qx.$qxaModAssignOffline.submissions.put({
        assignmentid: 3,
        userid: maya,
        courseid: 3,
        plugindata: {},
        submitted: true,
        timecreated: 1,
        timemodified: 1,
        onlinetimemodified: 0,
      })
    },
  },
  quiz: {
    moduleId: 213,
    // A function rather than the service itself, so `app.qx` is read only when a test runs.
    sync: () => app.qx.$qxaModQuizSync,
    async keep() {
      const quiz = await app.qx.$qxaModQuiz.getQuizById(3, 2)
      const times = { timestart: 1, timefinish: 0, timemodified: 1 }
      const place = { id: 1, quiz: 2, userid: maya, attempt: 1, layout: '1,0', currentpage: 0 }
      const attempt = { ...place, ...times, state: 'inprogress' }
      await app.qx.$qxaModQuizOffline.processAttempt(quiz, attempt, [], {}, true)
    },
  },
  lesson: {
    moduleId: 121,
    sync: () => app.qx.$qxaModLessonSync,
    async keep() {
      const place = { lessonid: 1, courseid: 2, retake: 0, pageid: 101, type: 1 }
      const judged = { newpageid: 102, answerid: 0, correct: false, userAnswer: null }
      const attempt = { ...place, ...judged, data: { jumpto: '102' } }
      await app.qx.$qxaModLessonOffline.processPage(attempt)
    },
  },
  'SCORM package': {
    moduleId: 122,
    sync: () => app.qx.$qxaModScormSync,
    async keep() {
      const store = await app.qx.$qxaModScormOffline.open(5122)
      const track = { scoid: 2, element: 'cmi.core.lesson_location', value: 'here' }
      await store.createNewAttempt(2, 1, [track])
    },
  },
}

test.each(Object.entries(cases))(
  'work for a hidden or deleted %s waits, and the user is told',
  async (_, { moduleId, sync, keep }) => {
    // Runs before the module is hidden, because the quiz case looks up its quiz while storing the
    // attempt.
    await keep()
    await practiceSite.change({ modules: { [moduleId]: { isHidden: true } } })
    const [item] = await sync().listWaiting()
    // The rejection carries no reason; the words for the user come from the stored warnings, read
    // by the item's instance.
    await expect(sync().syncAll()).rejects.toBeUndefined()
    const warning = expect.stringMatching(/waiting to be sent.*hidden or deleted/)
    expect(await sync().getSyncWarnings(item.instance)).toEqual([warning])
    expect(await sync().listWaiting()).toEqual([item])
  },
)
