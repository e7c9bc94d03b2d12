/*
 * Runs the player screen of a lesson, from opening a retake to showing its end. Setup starts load
 * at once; begin opens and launches the retake, and from then on showPage, processPage and finish
 * replace the current step. User actions go through run, which allows one at a time, and "running"
 * lets timeUp wait for the one under way. While a retake is in play the lesson is held back from
 * synchronisation, until release is called at the end or after a failed start.
 */
import { reactive, ref, shallowRef } from 'vue'
import { useView } from '@/kernel/navigation/view'
import { useServices } from '@/kernel/vue'
import { handIn } from '@/core/components/course/activity/hand-in'
import { useEditing } from '@/core/components/course/activity/use-editing'
import { siteTime } from '@/core/sites/time'
import { withUnsentText } from '@/core/text/markup'
import { reduceOptions } from '@/core/text/multilang'
import { userConfirms } from '@/core/util-service/confirm'
import { isRefusal } from '@/core/util/failures'
import { isSameJson } from '@/core/util/records'
import { promiseWorks } from '@/core/util/promises'
import { LESSON_EOL } from '../constants'
import type { RetakeEnd, Submitted } from '../engine/types'
import { prepareQuestionModel, type QuestionForm } from '../markup/page'
import { typedTexts } from '../rules'
import type { Message, Page, ProcessResult } from '../wire'
import type { ShownPage } from '../player/offline-retake'
import { Retake, type PlayerParams } from '../player/retake'
import { feedbackStep, hasChangedAnswer, pageStep, type Step } from '../player/steps'

export type Player = ReturnType<typeof usePlayer>

/** The state and the actions of the player screen. */
export function usePlayer() {
  const qx = useServices()
  const { $qxUtil: util, $qxaModLessonOffline: offline, $qxaModLessonSync: sync } = qx
  const view = useView<PlayerParams>()
  const { params } = view
  const siteId = qx.$qxSite.getId()
  // Shallow, so the screen follows a new step but not a change inside one, such as the new
  // "unchanged" in processPage. The question form is made reactive separately in pageStep.
  const step = shallowRef<Step>()
  const state = reactive({
    title: '',
    currentPage: params.pageid,
    review: !!params.review,
    messages: [] as Message[],
    endTime: undefined as number | undefined,
    showRetake: false,
    displayMenu: false,
    loadingMenu: false,
    lessonPages: [] as Page[],
  })
  const play = shallowRef<Retake['play']>()
  const isBusy = ref(true)
  const editing = useEditing({ hasChanged: () => hasChangedAnswer(step.value) })
  let retake: Retake
  /** Ends the block by which the open player keeps the lesson from being synchronised. */
  let release = () => {}
  /** The last answer that was counted. Its page stays on screen when the next one fails to load. */
  let counted: { shown: ShownPage; answer: string; result: ProcessResult } | undefined
  const isOpen = () => qx.$qxNavigation.isOpen(view.visit)
  // isBusy starts as true, so run ignores clicks until the first page is there or loading has
  // failed.
  let running = load().finally(() => (isBusy.value = false))

  async function load() {
    try {
      await begin(params)
      if (retake.hasMovedOn) return
      state.showRetake = !params.pageid && retake.play.access.attemptscount > 0
      await offline.deleteRetakeFinishedInSync(params.lessonid)
    } catch (error) {
      // The stored record is what makes the index screen offer this review. Once the site has
      // refused it, the record goes, so that the offer is not repeated.
      if (state.review && isRefusal(error))
        await offline.deleteRetakeFinishedInSync(params.lessonid)
      if (!isOpen()) return
      await editing.leave()
      util.showErrorModalDefault(error, 'qx.course.errorgetmodule')
    }
  }

  /** Begins or continues a retake. `chosenPage` is where a new one begins, if it is not the first page. */
  async function begin(wanted: PlayerParams, chosenPage?: number) {
    const item = { instance: params.lessonid }
    // Taken before the try block, so that the catch below always has this hold to release. A
    // retake begun after an end takes a new hold, since finish has released the earlier one.
    release = await editing.hold(sync, item, { isInPlay: async () => true })
    try {
      retake = await qx.$qxSitesManager.forCurrentUser(Retake.open(qx, wanted))
      if (retake.hasMovedOn) return editing.leave()
      play.value = retake.play
      state.title = retake.play.lesson.name
      const { pageId, messages = [] } = await retake.launch(wanted.pageid, isOpen)
      state.endTime = await retake.readEndTime()
      // The end of the lesson outranks the chosen page. If launch gives page 3 and the user chose
      // 9, page 9 is shown; if it gives LESSON_EOL, showPage finishes the retake.
      await showPage((pageId !== LESSON_EOL && chosenPage) || pageId, messages)
    } catch (error) {
      release()
      throw error
    }
  }

  /** Runs one action at a time behind the spinner. After a failure the last step stays as it was. */
  function run(action: () => Promise<unknown>, failure: string) {
    // An action that comes while another is running is dropped, not queued.
    if (isBusy.value) return
    isBusy.value = true
    running = action()
      .catch((error) => util.showErrorModalDefault(error, failure))
      .then(() => void (isBusy.value = false))
  }

  async function showPage(pageId: number, messages: Message[] = []) {
    if (pageId === LESSON_EOL) return finish(false)
    const { page, ...data } = await retake.getPageData(pageId)
    // The end can also show up only in the answer to the request: no page, or a next page of
    // LESSON_EOL. Both finish the retake as if the end had been asked for.
    if (!page || data.newpageid === LESSON_EOL) return finish(false)
    // Has to come before displayMenu is updated below, since the old value tells whether the menu
    // is new. The page does not wait for it.
    if (data.displaymenu && !state.displayMenu) void loadMenu()
    const pagecontent = reduceOptions(data.pagecontent ?? '', qx.$qxLang.shown)
    step.value = pageStep({ ...data, page, pagecontent })
    Object.assign(state, {
      title: page.title,
      // Not `pageId`: if that is a cluster, the site sends one of the cluster's questions.
      currentPage: page.id,
      messages: [...messages, ...(data.messages ?? [])],
      displayMenu: !!data.displaymenu,
      showRetake: false,
    })
  }

  async function loadMenu() {
    if (state.loadingMenu) return
    state.loadingMenu = true
    try {
      state.lessonPages = await retake.readPages()
    } catch (error) {
      util.showErrorModalDefault(error, 'qxa.mod_lesson.errorloadingmenu')
    }
    // Reached after a failure too, so that the menu can be loaded again later.
    state.loadingMenu = false
  }

  async function finish(outOfTime: boolean) {
    // If this fails, the step, the end time and the hold on synchronisation are all left as they
    // were.
    const end = await retake.finish(outOfTime)
    state.endTime = undefined
    if (!end) return editing.leave()
    showEnd(end)
    state.title = retake.play.lesson.name
    // Lets the lesson be synchronised, since the end may stay on screen for hours.
    release()
    // An end that was reached offline still has to get to the site. The listener below swaps in
    // the site's version when it arrives.
    if (end.data.offline) qx.$qxCronDelegate.catchUpSoon()
  }

  function showEnd(end: RetakeEnd) {
    step.value = { kind: 'end', end }
    state.messages = end.messages ?? []
  }

  // Sends an answer, then shows the next page or the feedback. Submitting the same answer on the
  // same page again, for instance because the next page failed to load, reuses the counted result
  // and does not send it twice. The page is compared by identity, so one that was loaded afresh
  // counts as new even if the answer is the same.
  async function processPage(shown: ShownPage, values: Submitted) {
    const answer = JSON.stringify(values)
    if (counted?.shown !== shown || counted.answer !== answer) {
      // The device has the answer that is being sent. So it counts as unchanged, and leaving need not ask.
      const sent = step.value?.kind === 'page' ? step.value : undefined
      // Kept so that a failed submission can restore it. Otherwise an answer that was neither sent
      // nor stored would pass as unchanged, and leaving would lose it without a question.
      const before = sent?.unchanged
      if (sent?.question) sent.unchanged = prepareQuestionModel(sent.question, true)
      const result = await retake.processPage(shown, values).catch(async (failure) => {
        const place = { lessonid: params.lessonid, pageid: shown.page.id }
        const waiting = await offline.attempts.list(place)
        // Looks for the very values that were submitted, because an older stored answer to this
        // page does not prove that this one was kept.
        const isKept = waiting.some(({ data }) => isSameJson(data, values))
        if (sent && !isKept) sent.unchanged = before
        const isSentLater = isKept && !!sent?.question && !isRefusal(failure)
        // Throws in both cases, so the page stays on screen and nothing is recorded as counted. An
        // answer that waits on the device is reported as stored, unless the site refused it; then
        // the refusal is shown.
        throw isSentLater ? qx.$qxLang.instant('qx.core.datastoredoffline') : failure
      })
      counted = { shown, answer, result }
    }
    const { result } = counted
    const { nodefaultresponse, inmediatejump, newpageid, messages = [] } = result
    if (nodefaultresponse || inmediatejump)
      return newpageid === 0 ? editing.leave() : showPage(newpageid)
    step.value = feedbackStep(retake.play.lesson, shown.page.id, result)
    state.messages = messages
  }

  function buttonClicked(shown: ShownPage, values: Submitted) {
    run(() => processPage(shown, values), 'qxa.mod_lesson.errorprocessingpage')
  }

  function submitQuestion(shown: ShownPage, question: QuestionForm) {
    const submit = async () =>
      processPage(shown, prepareQuestionModel(question, await util.isRichTextEditorEnabled()))
    run(submit, 'qxa.mod_lesson.errorprocessingpage')
  }

  async function loadPage(pageId: number, ignoreCurrent = false) {
    // Asking for the page that is already on screen does nothing. After the end it does count,
    // since it begins a new retake there.
    if (!ignoreCurrent && step.value?.kind !== 'end' && pageId === state.currentPage) return
    if (!(await editing.mayDrop())) return
    const { courseid, lessonid } = params
    // An answer that is given after the end belongs to the next retake.
    const isNext = step.value?.kind === 'end' && !state.review
    // Only a new retake with a time limit needs the confirmation, because begin starts its clock.
    // Moving between pages of the current one does not ask.
    const startsClock = isNext && retake.isTimed
    if (startsClock && !(await userConfirms(qx, 'qxa.mod_lesson.confirmstart'))) return
    // The new retake gets only the course and the lesson, without the page or the review flag of
    // the opening parameters. The chosen page is passed separately.
    const show = () => (isNext ? begin({ courseid, lessonid }, pageId) : showPage(pageId))
    run(show, 'qxa.mod_lesson.errorloadingpage')
  }

  function reviewLesson(pageId: number) {
    // Set before loadPage, which would otherwise take a page chosen at the end as the start of a
    // new retake.
    state.review = true
    retake.startReview()
    void loadPage(pageId, true)
  }

  const stopListening = sync.onSynced(({ item, synced }) => {
    if (item.instance !== params.lessonid || synced.siteId !== siteId || !synced.end) return
    // Replaces only an end that was reached offline; an end that came from the site stays.
    if (step.value?.kind === 'end' && step.value.end.data.offline) showEnd(synced.end)
  })
  view.onDestroyed(stopListening)

  const isUnfinished = () => isOpen() && !state.review && step.value?.kind !== 'end'

  /** What the user has answered without submitting it. */
  async function findUnsubmitted(): Promise<Submitted | undefined> {
    const { value: shown } = step
    // A page whose answer has been counted has nothing left to report, even if it is still on
    // screen.
    if (shown?.kind !== 'page' || shown.data === counted?.shown || !hasChangedAnswer(shown)) return
    return (
      shown.question && prepareQuestionModel(shown.question, await util.isRichTextEditorEnabled())
    )
  }

  /** Whether a teacher has given more time meanwhile, or lifted the limit. */
  async function goesOn(): Promise<boolean> {
    // The limit is read again before the retake is ended. With an end time of 1000, it goes on at
    // site time 1000 and is over at 1001; without an end time it goes on.
    await retake.renewTimeLimit()
    const { endTime } = retake
    if (endTime && endTime < siteTime(qx)) return false
    // timeUp has cleared the end time, so it has to be set again for the countdown to continue. A
    // retake that has ended meanwhile must not get one.
    if (isUnfinished()) state.endTime = endTime
    return true
  }

  // Ends the retake when the time runs out, unless the limit was extended. An answer that was
  // typed but not submitted is not sent; its text is shown to the user in a message.
  async function timeUp() {
    state.endTime = undefined
    await handIn(qx, {
      failure: 'qxa.mod_lesson.errorfinishingattempt',
      isOpen: isUnfinished,
      async send() {
        if (await goesOn()) return true
        // An answer that is under way goes first, and may itself end the retake.
        await running
        // Checked again after the wait, because the answer under way may have finished the retake
        // or the user may have left.
        if (!isUnfinished()) return true
        // Set by hand, since run would show a failure itself and keep it from handIn.
        isBusy.value = true
        // Called before finish, as it picks up the current step at once and finish replaces that
        // step. The result is awaited only after the retake has ended.
        const unsubmitted = findUnsubmitted()
        const ending = finish(true)
        running = promiseWorks(ending).then(() => void (isBusy.value = false))
        // A failure to finish leaves send here, before the message about the lost answer is shown.
        await ending
        const lost = await unsubmitted
        if (!lost) return true
        const reason = qx.$qxLang.instant('qxa.mod_lesson.answernotsubmitted')
        util.showModal('qx.core.timesup', withUnsentText(reason, ...typedTexts(lost)))
        return true
      },
    })
  }

  return {
    state,
    play,
    step,
    isBusy,
    buttonClicked,
    submitQuestion,
    loadPage,
    reviewLesson,
    timeUp,
  }
}
