/*
 * Loads a report for one group: the feedback, the choice of groups and the first page of rows
 * together, then more pages on demand. `readFirstPage` supplies the screen's data, and paging
 * starts from the page inside it and goes on with `readPage`. Nothing here watches
 * `selectedGroup`, so a new choice takes effect with the next load.
 */
import { ref, watch, type Ref } from 'vue'
import { useView } from '@/kernel/navigation/view'
import { useServices } from '@/kernel/vue'
import type { ActivityParams } from '@/core/components/course/activity/use-activity'
import { usePaging } from '@/core/ui/page/paging'
import { useScreenData, type ScreenData } from '@/core/ui/page/screen-data'
import type { FeedbackRecord } from '../wire'

interface Report<Answer, Row> {
  /**
   * Pages count from 0.
   */
  read(feedbackId: number, groupId: number, page: number): Promise<Answer>
  rowsOf(answer: Answer): Row[]
  keyOf(row: Row): unknown
}

/** Goes back from a screen whose first load has failed. */
export function useBackOnFailure(retry: ScreenData<unknown>['retry']) {
  const { $qxNavigation: navigation } = useServices()
  const { isOnTop } = useView()
  // A screen that is covered by another must not go back, as that would close the one above it.
  watch(retry, (hasFailed) => hasFailed && isOnTop() && navigation.back())
}

/** A list of responses or people, by group and in pages. `data.first` is the first page's answer. */
export function useReport<Answer, Row>({ read, rowsOf, keyOf }: Report<Answer, Row>) {
  const { $qxaModFeedback: feedbacks, $qxGroups: groups } = useServices()
  const { module, courseid, group = 0 } = useView<ActivityParams & { group?: number }>().params
  const selectedGroup = ref(group)
  let feedback: FeedbackRecord | undefined

  async function readFirstPage() {
    // Taken before the first await, so that the answer is labelled with the group it was asked for
    // even if the user picks another meanwhile.
    const groupId = selectedGroup.value
    const { id, intro, coursemodule } = (feedback = await feedbacks.getFeedback(
      courseid,
      module.id,
    ))
    const [groupInfo, first] = await Promise.all([
      groups.getGroupChoice(coursemodule),
      read(id, groupId, 0),
    ])
    return { feedbackId: id, description: intro, groupId, groupInfo, first, page: toPage(first) }
  }

  /** The totals tell when a list is complete; an empty page ends one whose total is wrong. */
  function toPage(answer: Answer) {
    const items = rowsOf(answer)
    return { items, canLoadMore: items.length > 0 }
  }

  const screen = useScreenData(readFirstPage, {
    invalidate: () => feedbacks.invalidateFeedback(courseid, feedback),
    failure: 'qx.course.errorgetmodule',
    shows: [feedbacks.component],
  })
  const data = screen.data as Ref<Awaited<ReturnType<typeof readFirstPage>> | undefined>
  useBackOnFailure(screen.retry)

  async function readPage(page: number) {
    // Uses the group of the loaded data, not `selectedGroup`: after a failed switch the list on
    // the screen still belongs to the former group.
    const { feedbackId = 0, groupId = 0 } = data.value ?? {}
    return toPage(await read(feedbackId, groupId, page))
  }

  const paging = usePaging(() => data.value?.page, readPage, keyOf, {
    subject: () => data.value?.groupId,
  })
  return { ...screen, ...paging, data, module, selectedGroup }
}
