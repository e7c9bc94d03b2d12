import { computed, reactive, shallowRef } from 'vue'
import { ignore } from '@/kernel/log'
import { useView } from '@/kernel/navigation/view'
import { useServices } from '@/kernel/vue'
import type { Reading } from '@/core/components/course/activity/service'
import type { ActivityParams } from '@/core/components/course/activity/use-activity'
import { useEditing } from '@/core/components/course/activity/use-editing'
import { qxCoreEventOnlineStatusChanged, qxCoreEventSiteBack } from '@/core/events'
import { useKeptText } from '@/core/ui/editor/kept-text'
import { useEvent } from '@/core/ui/events'
import { isRefusal } from '@/core/util/failures'
import {
  DISPLAY_ANALYSIS,
  DISPLAY_OVERVIEW,
  qxaModFeedbackEventFormSubmitted,
  type Tab,
} from '../constants'
import type { SeenPage } from '../helper'
import {
  getPageItemsResponses,
  hasSameResponses,
  markErrors,
  parseCaptcha,
  type ItemForm,
} from '../item-forms'
import { useOpenFeature } from '../open-feature'
import { staysOn, withResponses, type Responses } from '../pages'
import { useItemForms } from './use-item-forms'
import type { FeedbackAccess, PageResult } from '../wire'

export interface FormParams extends ActivityParams {
  /** Without it the form opens where the user left off. */
  page?: number
  preview?: boolean
}

const failure = 'qx.course.errorgetmodule'

/** The state and actions of the form screen: one page at a time, or all items as a preview. */
export function useForm() {
  const qx = useServices()
  const { $qxaModFeedback: feedbacks, $qxaModFeedbackHelper: helper, $qxUtil: util } = qx
  const view = useView<FormParams>()
  const { module, courseid } = view.params
  const siteId = qx.$qxSite.getId()
  const toForms = useItemForms()
  const openFeature = useOpenFeature()
  const access = shallowRef<FeedbackAccess>()
  const completion = shallowRef<PageResult & { offline?: boolean }>()
  const form = reactive({
    title: module.name,
    items: [] as ItemForm[],
    page: 0,
    hasPrevPage: false,
    hasNextPage: false,
    preview: !!view.params.preview,
    offline: !qx.$qxSite.isAnswering(),
    isLoaded: false,
  })
  const editing = useEditing({ hasChanged })
  let feedbackid = 0
  let initial: Responses = {}
  const seen = shallowRef<SeenPage>({})
  /** Whether answers to the page wait on the device. */
  const isWaiting = computed(() => typeof seen.value.shown === 'object')
  let releaseSync: (() => void) | undefined
  /** The tab for the index screen to show; set once answers were sent or stored. */
  let tabAfterwards: Tab | undefined
  let isDestroyed = false
  /** The page that was being answered when a phone discarded the tab. */
  let kept: { page: number; responses: Responses } | undefined
  useKeptText('page', readUnsent, (page) => (kept = JSON.parse(page)))

  useEvent(qxCoreEventOnlineStatusChanged, noteConnection)
  useEvent(qxCoreEventSiteBack, noteConnection)
  view.onDestroyed(() => {
    isDestroyed = true
    announce()
  })

  function hasChanged(): boolean {
    return !form.preview && !hasSameResponses(getPageItemsResponses(form.items), initial)
  }

  function readUnsent(): string {
    if (!form.isLoaded || !hasChanged()) return ''
    return JSON.stringify({ page: form.page, responses: getPageItemsResponses(form.items) })
  }

  function noteConnection() {
    form.offline = !qx.$qxSite.isAnswering()
  }

  function announce() {
    if (!tabAfterwards) return
    const data = { feedbackId: feedbackid, tab: tabAfterwards }
    qx.$qxEvents.trigger(qxaModFeedbackEventFormSubmitted, data)
  }

  async function readAccess() {
    const read = (cache: Reading['cache']) =>
      feedbacks.getFeedbackAccessInformation(feedbackid, { cache, siteId })
    const latest = await read('fallback').catch((failure) =>
      isRefusal(failure) ? Promise.reject(failure) : read('any-age'),
    )
    return (access.value = latest)
  }

  async function open() {
    const feedback = await feedbacks.getFeedback(courseid, module.id)
    feedbackid = feedback.id
    form.title = feedback.name || form.title
    const resumePage = form.preview ? undefined : readResumePage()
    // A preview does not await it, so a refusal would be an unhandled rejection.
    resumePage?.catch(ignore('find where to go on'))
    const { cansubmit, isempty } = await readAccess()
    form.preview ||= !cansubmit || isempty
    if (form.preview) form.items = toForms(await feedbacks.getItems(feedbackid), true)
    else await resume(resumePage)
    if (isDestroyed) return
    feedbacks.logView(feedbackid, true).then(checkCompletion, ignore('log the view'))
  }

  /** The page where the user left off, or the first one if nobody can tell. Rejects if the site refuses. */
  async function readResumePage(): Promise<number> {
    const read = (cache: Reading['cache']) => feedbacks.getResumePage(feedbackid, { cache, siteId })
    // Not "fallback": a cached answer would stand in for the refusal, such as of a closed feedback.
    const latest = await qx.$qxSite
      .unlessSilent(read('never'))
      .catch((failure) => (isRefusal(failure) ? Promise.reject(failure) : undefined))
    return latest?.data ?? read('any-age').catch(ignore('find where to go on', () => 0))
  }

  async function resume(resumePage?: Promise<number>) {
    // A synchronisation in the background could submit the answers that are being corrected.
    releaseSync = await editing.hold(qx.$qxaModFeedbackSync, { instance: feedbackid })
    // Caches the whole form, so that the user can go on when the connection is lost halfway.
    const caching = feedbacks.getItems(feedbackid).catch(ignore('cache the form'))
    // Restored answers stay on the screen, even if the site takes none any more.
    const resumed = kept?.page ?? (await resumePage)
    const page = view.params.page ?? resumed ?? 0
    // Loads nothing once the screen is closed: that would begin an attempt, perhaps for the next user.
    if (isDestroyed) return
    await Promise.all([loadPage(page), caching])
    if (kept?.page === page) form.items = toForms(withResponses(form.items, kept.responses), false)
  }

  /** Loads a page. The answers that were `typed` last may be missing among those that the site tells. */
  async function loadPage(page: number, typed?: Responses, isSaved = true) {
    const built = await helper.getPageItemsWithValues(feedbackid, page, typed)
    seen.value = { basedOn: built.basedOn, shown: built.shown }
    form.page = page
    form.hasPrevPage = built.hasprevpage
    form.hasNextPage = built.hasnextpage
    form.items = toForms(built.items, false)
    noteConnection()
    if (isSaved) initial = getPageItemsResponses(form.items)
    else markErrors(form.items)
  }

  function checkCompletion() {
    qx.$qxCourse.checkModuleCompletion(courseid, module.completionstatus)
  }

  async function leavePage(goPrevious: boolean, responses: Responses) {
    const { page, items } = form
    const formHasErrors = markErrors(items)
    const place = { feedbackid, courseid, page, isLast: !form.hasNextPage }
    const left = { ...place, goPrevious, responses, formHasErrors, ...seen.value }
    const result = await helper.processPage(left)
    // Noted here, too, since the next page may not load.
    if (result.offline) seen.value = { ...seen.value, shown: { responses } }
    const stays = staysOn(page, result) && !result.isOutdated
    if (!stays || result.offline) tabAfterwards = DISPLAY_OVERVIEW
    if (result.completed) return complete(result)
    if (isDestroyed) return
    await loadPage(stays ? page : Number(result.jumpto), responses, !stays)
    if (result.isOutdated && !isDestroyed) {
      util.showModal('qx.core.notice', 'qxa.mod_feedback.questionschanged')
    }
  }

  async function complete(result: PageResult) {
    form.items = []
    completion.value = result
    if (!completion.value.offline) editing.tellSaved()
    releaseSync?.()
    checkCompletion()
    await readAccess()
  }

  async function gotoPage(goPrevious: boolean) {
    if (!form.isLoaded) return
    form.isLoaded = false
    const responses = getPageItemsResponses(form.items)
    await leavePage(goPrevious, responses).catch(async (error) => {
      await update(responses).catch(ignore('bring the page up to date'))
      util.showErrorModalDefault(error, failure)
    })
    form.isLoaded = true
    if (isDestroyed) announce()
  }

  /** Loads the page again after a refusal: it may have changed, or the form was submitted elsewhere. */
  async function update(typed: Responses) {
    const { cansubmit } = await readAccess()
    if (cansubmit) await loadPage(form.page, typed, false)
    else form.preview = true
  }

  /** Deletes the waiting answers to the page. */
  async function discard() {
    const remove = () => qx.$qxaModFeedbackSync.discardPage(feedbackid, form.page)
    if (await editing.discard(remove)) await editing.leave()
  }

  async function requestCaptcha(item: ItemForm) {
    const loading = util.showModalLoading()
    const page = await feedbacks.getPageItems(feedbackid, form.page).catch(ignore('get a captcha'))
    const fresh = page?.items.find(({ typ }) => typ === 'captcha')
    const captcha = fresh && parseCaptcha(fresh)
    if (captcha) Object.assign(item, { captcha, value: '' })
    loading.dismiss()
  }

  function showAnalysis() {
    tabAfterwards = DISPLAY_ANALYSIS
    return openFeature(DISPLAY_ANALYSIS)
  }

  open().then(
    () => (form.isLoaded = true),
    (error) => {
      if (isDestroyed) return
      form.isLoaded = true
      util.showErrorModalDefault(error, failure)
      void editing.leave()
    },
  )

  return {
    form,
    access,
    completion,
    isWaiting,
    gotoPage,
    discard,
    requestCaptcha,
    showAnalysis,
  }
}
