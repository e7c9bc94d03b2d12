/*
 * Checks the quiz rules that work on plain values, such as due dates, pages, grades and the main
 * button, and then the timing of the auto-save. Tables of cases call the code directly with small
 * literals, so neither a site nor services are needed. The quiz and the attempt are shared
 * fixtures, spread into changed copies for each case. The auto-save tests fake the clock and await
 * each step in time, so that the promises of a save settle between timers.
 */
import { afterEach, expect, test, vi } from 'vitest'
import type { Answers } from '@/core/components/question/answers'
import { OfflineAttemptsRule } from './accessrules/offline-attempts'
import { OpenCloseDateRule } from './accessrules/time'
import { getAttemptDueDate, getPagesFromLayoutAndQuestions, type Attempt } from './attempts'
import { gradebookGrade, resultOf, roundGrade } from './grades'
import { chooseButton } from './screens/overview'
import { AutoSave } from './player/auto-save'

const quiz = { id: 1, course: 2, coursemodule: 3, name: 'Quiz', grade: 10, sumgrades: 20 }
const attemptWith = (changes: Partial<Attempt> = {}) =>
  ({ id: 1, state: 'inprogress', timestart: 1000, ...changes }) as Attempt

// Runs after a failed test too, so a faked clock can't leak into the tests that need the real one.
afterEach(() => vi.useRealTimers())

// Times are in seconds, the result in milliseconds. Starting at 1000, a limit of 600 gives 1600,
// but an earlier closing time of 1500 wins; once overdue, the 60 of grace are added: 1660.
test.each([
  [{}, 'inprogress', 0],
  [{ timelimit: 600 }, 'inprogress', 1600],
  [{ timelimit: 600, timeclose: 1500 }, 'inprogress', 1500],
  [{ timelimit: 600, graceperiod: 60 }, 'overdue', 1660],
  [{ timelimit: 600 }, 'finished', 0],
])('with %j an attempt that is %s is due at %i', (settings, state, due) => {
  expect(getAttemptDueDate({ ...quiz, ...settings }, attemptWith({ state }))).toBe(due * 1000)
})

// An end set by the site replaces the 1500 that the quiz's settings would give. Here 0 means no
// limit, so it must not be taken for a missing value.
test.each([
  ['more time than others', 5000, 5_000_000],
  ['no limit', 0, 0],
])('a user who is given %s is told so', (_, endtime, due) => {
  const limited = { ...quiz, timelimit: 600, timeclose: 1500 }
  expect(getAttemptDueDate(limited, attemptWith({ endtime }))).toBe(due)
})

test('pages are found by their slots', () => {
  const slots = new Map([3, 4, 9].map((slot) => [slot, true]))
  // Each 0 ends a page, and pages count from 0: slot 3 is on page 1 and slot 4 on page 2. Slot 9
  // is not in the layout and adds nothing.
  expect(getPagesFromLayoutAndQuestions('1,2,0,3,0,4,0', slots)).toEqual([1, 2])
})

// Text that isn't a plain number falls back to the best grade, 7.
test.each([
  ['8,50', 8.5],
  ['8.50', 8.5],
  ['B+', 7],
  ['85.00 %', 7],
  ['-', 7],
])('the gradebook text "%s" counts as %d', (gradeformatted, grade) => {
  expect(gradebookGrade({ gradeformatted }, { hasgrade: true, grade: 7 })).toBe(grade)
})

test('an override is told from rounding and from the cap of the gradebook', () => {
  expect(resultOf(quiz, 7.46, 7.456)).toEqual({ grade: 7.46, gradeOverridden: false })
  expect(resultOf(quiz, 9, 7)).toEqual({ grade: 9, gradeOverridden: true })
  // The gradebook stops at the quiz's maximum of 10, so an own grade of 12 is shown and doesn't
  // count as overridden.
  expect(resultOf(quiz, 10, 12)).toEqual({ grade: 12, gradeOverridden: false })
  expect([null, '-1'].map((grade) => roundGrade(grade))).toEqual([undefined, undefined])
})

// An unfinished attempt can be continued even when no new one is allowed. Reasons against access
// stop those who can attempt, but not those who can only preview.
test.each([
  [{}, {}, 'finished', 'reattemptquiz'],
  [{}, { isfinished: true }, 'finished', ''],
  [
    {},
    { isfinished: true, preventnewattemptreasons: ['No more'] },
    'overdue',
    'continueattemptquiz',
  ],
  [{ preventaccessreasons: ['Closed'] }, {}, 'inprogress', ''],
  [{ canattempt: false, preventaccessreasons: ['Closed'] }, {}, 'finished', 'previewquiznow'],
  [{ canattempt: false }, {}, 'inprogress', 'continuepreview'],
])('with %j and %j, after an attempt that is %s, the button is "%s"', (may, next, state, text) => {
  const lists = { accessrules: [], activerulenames: [], preventaccessreasons: [] }
  const standing = {
    quiz,
    access: { canattempt: true, canpreview: true, canreviewmyattempts: true, ...lists, ...may },
    next: { isfinished: false, preventnewattemptreasons: [], ...next },
    attempts: [attemptWith({ state })],
  }
  expect(chooseButton(standing, true).buttonText).toBe(text)
})

test('the rules that depend on the time', () => {
  const asksAfter = (seconds: number) => {
    const attempt = attemptWith({ quizSyncTime: Date.now() - seconds * 1000 })
    return new OfflineAttemptsRule().isPreflightCheckRequired(quiz, attempt)
  }
  // The 290 stays well below the turning point, because the real clock runs on during the test.
  expect([290, 301].map(asksAfter)).toEqual([false, true])
  const showsAt = (now: number) =>
    new OpenCloseDateRule().shouldShowTimeLeft(attemptWith({ preview: 1 }), 5000, now)
  // With the end at 5000, 3601 seconds left show nothing and 3599 do; past the end the time is
  // hidden again.
  expect([1399, 1401, 5001].map(showsAt)).toEqual([false, true, false])
})

const autoSaveHost = {
  keep: async () => true,
  timeLeft: () => Infinity,
  onSaved() {},
  onFailed() {},
}

test('the closer the end, the sooner a change is saved', async () => {
  vi.useFakeTimers()
  const end = Date.now() + 60_000
  const savedAt: number[] = []
  let answer = 0
  const autoSave = new AutoSave({
    ...autoSaveHost,
    // Differs at each read, so there is always a change to save and only the timing decides.
    readAnswers: () => ({ answer: ++answer }),
    save: async () => savedAt.push((end - Date.now()) / 1000),
    timeLeft: () => (end - Date.now()) / 1000,
  })
  autoSave.startCheckChangesProcess(60)
  await vi.advanceTimersByTimeAsync(70_000)
  autoSave.stopAutoSaving()
  expect(savedAt.length).toBeLessThan(6)
  expect(savedAt.at(-1)).toBeLessThan(6)
})

test('the auto-save goes by the clock, retries, and stops for good', async () => {
  vi.useFakeTimers()
  let answer = ''
  const save = vi.fn().mockRejectedValueOnce('Offline')
  const [onSaved, onFailed] = [vi.fn(), vi.fn()]
  const autoSave = new AutoSave({
    ...{ ...autoSaveHost, save, onSaved, onFailed },
    readAnswers: (): Answers => (answer ? { answer } : {}),
  })
  autoSave.startCheckChangesProcess(60)
  await vi.advanceTimersByTimeAsync(100_000)
  answer = 'a'
  await vi.advanceTimersByTimeAsync(5000)
  expect(save).not.toHaveBeenCalled()

  // The machine sleeps for a minute: its clock goes on, but timers stand still.
  vi.setSystemTime(Date.now() + 60_000)
  // The first save falls due by the clock and is rejected. The answer stays the same, so the retry
  // shows that a failed save doesn't count as saved.
  await vi.advanceTimersByTimeAsync(5000)
  expect(onFailed).toHaveBeenCalledOnce()
  await vi.advanceTimersByTimeAsync(60_000)
  expect(onSaved).toHaveBeenCalledOnce()

  answer = 'b'
  await vi.advanceTimersByTimeAsync(5000)
  autoSave.stopAutoSaving()
  await vi.advanceTimersByTimeAsync(100_000)
  expect(save).toHaveBeenCalledTimes(2)
})

test('what was answered before the first check is saved too', async () => {
  vi.useFakeTimers()
  const save = vi.fn().mockResolvedValue(undefined)
  const autoSave = new AutoSave({ ...autoSaveHost, save, readAnswers: () => ({ answer: 'a' }) })
  autoSave.startCheckChangesProcess(60)
  await vi.advanceTimersByTimeAsync(200_000)
  autoSave.stopAutoSaving()
  // The answer never changes between checks, yet it is saved, and just once in 200 seconds.
  expect(save).toHaveBeenCalledOnce()
})
