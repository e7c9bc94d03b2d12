import { reactive, shallowRef } from 'vue'
import { ignore, logFailure } from '@/kernel/log'
import { useView } from '@/kernel/navigation/view'
import { useServices } from '@/kernel/vue'
import type { Reading } from '@/core/components/course/activity/service'
import type { ActivityParams } from '@/core/components/course/activity/use-activity'
import type { Shown } from '@/core/components/course/activity/sync/save'
import { useEditing } from '@/core/components/course/activity/use-editing'
import { qxCoreEventOnlineStatusChanged, qxCoreEventSiteBack } from '@/core/events'
import { useEvent } from '@/core/ui/events'
import { isRefusal } from '@/core/util/failures'
import {
  DISPLAY_ANALYSIS,
  DISPLAY_OVERVIEW,
  qxaModFeedbackEventFormSubmitted,
  type Tab,
} from '../constants'
import {
  getPageItemsResponses,
  hasSameResponses,
  markErrors,
  parseCaptcha,
  type ItemForm,
} from '../item-forms'
import { useOpenFeature } from '../open-feature'
import { staysOn, type Responses } from '../pages'
import type { WaitingPage } from '../sync/offline'
import { useItemForms } from './use-item-forms'
import type { CurrentValue, FeedbackAccess, PageResult } from '../wire'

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
    offline: !qx.$qxApp.isOnline(),
    isLoaded: false,
  })
  const editing = useEditing({
    hasChanged: () =>
      !form.preview && !hasSameResponses(getPageItemsResponses(form.items), initial),
  })
  let feedbackid = 0
  let initial: Responses = {}
  let waiting: Shown<WaitingPage> = 'nothing'
  let basedOn: CurrentValue[] | undefined
  let releaseSync: (() => void) | undefined
  /** The tab for the index screen to show; set once answers were sent or stored. */
  let tabAfterwards: Tab | undefined
  let isDestroyed = false

  useEvent(qxCoreEventOnlineStatusChanged, (online) => (form.offline = !online))
  useEvent(qxCoreEventSiteBack, () => (form.offline = !qx.$qxApp.isOnline()))
  view.onDestroyed(() => {
    isDestroyed = true
    announce()
  })

  function announce() {
    if (!tabAfterwards) return
    const data = { feedbackId: feedbackid, tab: tabAfterwards }
    qx.$qxEvents.trigger(qxaModFeedbackEventFormSubmitted, data)
  }

  /** Reads from the site, and switches to the cache when the site does not answer. */
  async function readFresh<T>(read: (how: Reading) => Promise<T>): Promise<T> {
    if (form.offline) return read({ cache: 'any-age', siteId })
    return read({ cache: 'never', siteId }).catch((error) => {
      if (isRefusal(error)) throw error
      logFailure('Could not read the form from the site', error)
      form.offline = true
      return readFresh(read)
    })
  }

  async function readAccess() {
    access.value = await readFresh((how) => feedbacks.getFeedbackAccessInformation(feedbackid, how))
    return access.value
  }

  async function open() {
    const feedback = await feedbacks.getFeedback(courseid, module.id)
    feedbackid = feedback.id
    form.title = feedback.name || form.title
    const { cansubmit, isempty } = await readAccess()
    form.preview ||= !cansubmit || isempty
    if (form.preview) form.items = toForms(await feedbacks.getItems(feedbackid), true)
    else await resume()
    if (isDestroyed) return
    feedbacks.logView(feedbackid, true).then(checkCompletion, ignore('log the view'))
  }

  async function resume() {
    // A synchronisation in the background could submit the answers that are being corrected.
    releaseSync = await editing.hold(qx.$qxaModFeedbackSync, { instance: feedbackid })
    const readResumePage = () =>
      readFresh((how) => feedbacks.getResumePage(feedbackid, how)).catch((failure) =>
        // The first page has the user's answers, too.
        isRefusal(failure)
          ? Promise.reject(failure)
          : ignore('find where to go on', () => 0)(failure),
      )
    await Promise.all([
      loadPage(view.params.page ?? (await readResumePage())),
      // So that the form can go on when the connection is lost halfway.
      feedbacks.getItems(feedbackid).catch(ignore('cache the form')),
    ])
  }

  /** Other answers than these can come from another window. */
  async function readWaiting(page: number) {
    const found = await qx.$qxaModFeedbackOffline.pages.find({ feedbackid, page })
    waiting = found ? { responses: found.responses } : 'nothing'
  }

  /** Once the user has been told that they have answered elsewhere, these answers may replace the others. */
  async function readBase() {
    basedOn = await feedbacks
      .getCurrentValues(feedbackid, { cache: 'any-age' })
      .catch(ignore('read the saved answers'))
  }

  async function loadPage(page: number) {
    await readWaiting(page)
    const built = await readFresh((how) => helper.getPageItemsWithValues(feedbackid, page, how))
    await readBase()
    form.page = page
    form.hasPrevPage = built.hasprevpage
    form.hasNextPage = built.hasnextpage
    form.items = toForms(built.items, false)
    initial = getPageItemsResponses(form.items)
  }

  function checkCompletion() {
    qx.$qxCourse.checkModuleCompletion(courseid, module.completionstatus)
  }

  async function leavePage(goPrevious: boolean) {
    const { page, items } = form
    const answers = { responses: getPageItemsResponses(items), formHasErrors: markErrors(items) }
    const result = await helper.processPage({
      feedbackid,
      courseid,
      page,
      goPrevious,
      ...answers,
      basedOn,
      shown: waiting,
    })
    const stays = staysOn(page, result) && !result.isOutdated
    if (!stays || result.offline) tabAfterwards = DISPLAY_OVERVIEW
    if (result.completed) return complete(result)
    if (stays) {
      await readBase()
      return readWaiting(page)
    }
    feedbacks.invalidateResumePageData(feedbackid).catch(ignore('invalidate the resume page'))
    if (isDestroyed) return
    await loadPage(Number(result.jumpto))
    if (result.isOutdated && !isDestroyed) {
      util.showModal('qx.core.notice', 'qxa.mod_feedback.questionschanged')
    }
  }

  async function complete(result: PageResult) {
    form.items = []
    completion.value = result
    releaseSync?.()
    checkCompletion()
    await feedbacks.invalidateFeedbackWSData(feedbackid)
    await readAccess()
  }

  async function gotoPage(goPrevious: boolean) {
    if (!form.isLoaded) return
    form.isLoaded = false
    await leavePage(goPrevious).catch(async (error) => {
      await readBase()
      util.showErrorModalDefault(error, failure)
    })
    form.isLoaded = true
    if (isDestroyed) announce()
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

  return { form, access, completion, gotoPage, requestCaptcha, showAnalysis }
}
