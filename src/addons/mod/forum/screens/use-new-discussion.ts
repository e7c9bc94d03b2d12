/*
 * Drives the form for writing a discussion or editing one that waits on the device. Reading first
 * restores the waiting post, if the parameters name one, and then loads the forum and the posting
 * options, from which it picks a group. Adding and discarding go through the sync service, and
 * both end by releasing the post, emptying the form and leaving. The variables timecreated and
 * waiting link these steps: they tell which stored post the form stands for.
 */
import { reactive, ref, watch } from 'vue'
import { useView } from '@/kernel/navigation/view'
import { useServices } from '@/kernel/vue'
import { useEditing } from '@/core/components/course/activity/use-editing'
import { qxLabelled } from '@/core/ui/filters'
import { useScreenData } from '@/core/ui/page/screen-data'
import { allPromises } from '@/core/util/promises'
import { deviceTime } from '@/core/util/times'
import {
  newDiscussionState,
  qxaModForumNewDiscussionEvent,
  type NewDiscussionParams,
} from '../constants'
import { readPostingOptions } from '../groups'
import type { WaitingDiscussion } from '../sync/offline'
import { usePostDraft } from './use-post-draft'

/** The form for a new discussion, or for one that waits. */
export function useNewDiscussion(params: NewDiscussionParams) {
  const qx = useServices()
  const { $qxaModForum: forums, $qxaModForumSync: sync, $qxGroups: groups } = qx
  const { discussions } = qx.$qxaModForumOffline
  const { cid, forumid, cmid } = params
  const { visit } = useView()
  const userid = qx.$qxSite.getUserId() ?? 0
  const item = { instance: forumid, userid }
  const draft = usePostDraft()
  const editing = useEditing(draft)
  const settings = reactive({ groupid: 0, subscribe: true, pin: false })
  const isEditing = ref(false)
  const wasSynced = ref(false)
  /** Identifies the discussion. Fixed at the first attempt, so that a second one does not post it twice. */
  let timecreated = params.timecreated
  // Cleared only at the end of a successful restore, so a failed one is retried by the next read,
  // while a later refresh does not overwrite what the user has typed.
  let mustRestore = !!timecreated
  let release: (() => void) | undefined
  let waiting: WaitingDiscussion | undefined

  const screen = useScreenData(read, { invalidate, failure: 'qxa.mod_forum.errorgetgroups' })

  // Fires when restore finds that the waiting post is gone; the form then has nothing left to edit
  // and closes.
  watch(wasSynced, () => {
    qx.$qxUtil.showModal('qx.core.notice', 'qx.core.contenteditingsynced')
    void returnToDiscussions()
  })

  async function read() {
    if (mustRestore) await restore()
    const [forum, options, canAttach] = await Promise.all([
      forums.getForum(cid, cmid),
      readPostingOptions(qx, params),
      forums.canAddAttachments(),
    ])
    // An empty list means a forum with groups in which the user may post to none; a forum without
    // groups has no list and passes.
    if (options.groups?.length === 0) {
      const isSeparate = options.mode === groups.SEPARATEGROUPS
      const reason = isSeparate ? 'cannotadddiscussionall' : 'cannotadddiscussion'
      return qx.$qxLang.translateAndReject(`qxa.mod_forum.${reason}`)
    }
    const isOffered = options.groups?.some(({ id }) => id === settings.groupid) ?? true
    // Keeps a choice that is still offered. With groups -1, 1 and 2, the initial 0 is not among
    // them and becomes -1; if undecided it stays 0, and add then insists on a choice.
    if (!isOffered) settings.groupid = (!options.isUndecided && options.groups?.[0].id) || 0
    return { ...options, forum, canAttach: canAttach && options.canCreateAttachments }
  }

  async function restore() {
    // Restore can run again, through onSent or a retry, and must not take a second hold.
    release ??= await editing.hold(sync, item, { onSent: restore })
    const post = (waiting = await discussions.find({ forumid, userid, timecreated }))
    if (post) {
      const { discussionsubscribe, discussionpinned } = post.options
      draft.reset({
        subject: post.subject,
        text: post.message,
        files: await discussions.restoreFiles(post),
      })
      const flags = { subscribe: !!discussionsubscribe, pin: !!discussionpinned }
      // The restored group is set before read compares it with the groups on offer, so it survives
      // if still allowed.
      Object.assign(settings, flags, { groupid: post.groupid })
    }
    isEditing.value = !!post
    wasSynced.value = !post
    mustRestore = false
  }

  function invalidate() {
    // Clears what readPostingOptions depends on: the activity's groups and the answers on who may
    // post.
    return allPromises([
      groups.invalidateActivityGroupInfo(cmid),
      forums.invalidateCanAddDiscussion(forumid),
    ])
  }

  async function add(name: string) {
    // Group 0 is valid only in a forum without groups. The id for all participants is not 0 and so
    // passes.
    if (screen.data.value?.groups && !settings.groupid) {
      const [group, required] = ['qxa.mod_forum.group', 'qx.core.required'].map((key) =>
        qx.$qxLang.instant(key),
      )
      return qx.$qxUtil.showErrorModal(qxLabelled(qx, group, required))
    }
    const written = await draft.read()
    if (!written) return
    const { files, ...text } = written
    const { groupid, subscribe, pin } = settings
    const options = { discussionsubscribe: subscribe, ...(pin && { discussionpinned: pin }) }
    timecreated ??= deviceTime()
    const post = { ...text, forumid, name, courseid: cid, userid, groupid, options, timecreated }
    // Stays false unless addNewDiscussion yields an id; the event then carries no discussionid,
    // and tellSaved receives false.
    let sentId: number | false = false
    const send = async () =>
      (sentId = await sync.addNewDiscussion(post, files, waiting ?? 'nothing'))
    const isSaved = await editing.save(send, 'qxa.mod_forum.cannotcreatediscussion')
    // Reads the groups again, since the user may have been moved to another one.
    if (!isSaved) return screen.refresh.value?.()
    await returnToDiscussions(sentId)
    editing.tellSaved(!!sentId)
  }

  async function discard() {
    // Captured, because restore may replace the variable while discard is awaited.
    const shown = waiting
    if (shown && (await editing.discard(() => sync.discard(item, discussions, shown))))
      await returnToDiscussions()
  }

  /** Goes back to the list. In a detail pane the form stays, empty for another discussion. */
  async function returnToDiscussions(discussionid?: number | false) {
    release?.()
    // Forgotten together, so that the next discussion written in this form gets its own time and
    // does not replace this one.
    timecreated = waiting = undefined
    isEditing.value = false
    draft.reset()
    const data = { forumid, cmid, ...(discussionid && { discussionid }) }
    // Triggered before leaving, so listeners hear of it whether the form closes or stays in its
    // pane.
    qx.$qxEvents.trigger(qxaModForumNewDiscussionEvent, data)
    if (await editing.leave()) return
    // The list takes the discussion that the pane's parameters name for open, and would ignore a tap on it.
    const list = visit.outer
    const newDiscussion = { cid, forumid, cmid }
    // Checked after the wait above, as the user may have moved on; navigating then would pull them
    // back to the form.
    const isShown = qx.$qxNavigation.current === visit
    if (list && isShown)
      await qx.$qxNavigation.go(newDiscussionState, newDiscussion, { list, force: true })
  }

  return { ...screen, draft, settings, isEditing, add, discard }
}
