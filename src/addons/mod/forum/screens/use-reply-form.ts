import { computed, shallowRef } from 'vue'
import { useServices } from '@/kernel/vue'
import { useEditing } from '@/core/components/course/activity/use-editing'
import { deviceTime } from '@/core/util/times'
import { qxaModForumReplyDiscussionEvent } from '../constants'
import { keyOf, type ShownPost } from '../posts'
import type { Thread } from './read-discussion'
import type { WaitingReply } from '../sync/offline'
import type { ForumItem } from '../sync/sync'
import { usePostDraft } from './use-post-draft'

interface Discussion {
  item(): ForumItem & { discussionid: number }
  thread(): Thread | undefined
}

interface Target {
  /** The key of the post that shows the form. */
  key: string
  post: ShownPost
  /** The post that is answered. */
  postid: number
  /** Whether the form edits a waiting reply. */
  isEditing: boolean
  waiting?: WaitingReply
}

export type ReplyForm = ReturnType<typeof useReplyForm>

/** The only reply form of a discussion. It belongs to the screen, and so outlasts a reload of the posts. */
export function useReplyForm({ item, thread }: Discussion) {
  const qx = useServices()
  const { $qxaModForumSync: sync, $qxLang: language, $qxText: texts, $qxUtil: util } = qx
  const { replies } = qx.$qxaModForumOffline
  const draft = usePostDraft()
  const editing = useEditing(draft)
  const target = shallowRef<Target>()
  let release: (() => void) | undefined

  /**
   * The replies to show. The post with the form stays, even if it has been deleted. So does a waiting reply
   * that another window has sent while its user was changing it here.
   */
  const shownReplies = computed(() => {
    const { first, replies = [] } = thread() ?? {}
    const { key, post, isEditing } = target.value ?? {}
    const isListed = [first, ...replies].some((each) => each && keyOf(each) === key)
    if (!post || isListed || (isEditing && !draft.hasChanged())) return replies
    return [...replies, isEditing ? post : { ...post, parent: first?.id || 0 }]
  })

  function close() {
    release?.()
    release = target.value = undefined
    draft.reset()
  }

  /** Opens the form below a post. If it is open below another one, it moves with all that was typed. */
  async function showReply(post: ShownPost) {
    if (!target.value || target.value.isEditing) {
      if (!(await draft.mayDrop())) return
      close()
      const subject = texts.plain(thread()?.first?.subject)
      draft.reset({ subject: `${language.instant('qxa.mod_forum.re')} ${subject}` })
    }
    const [key, postid] = [keyOf(post), Number(post.id)]
    target.value = { key, post, postid, isEditing: false }
  }

  async function editReply(post: ShownPost) {
    if (!(await draft.mayDrop())) return
    const open = async () => {
      const releaseThis = await editing.hold(sync, item())
      close()
      release = releaseThis
      // A synchronisation that was running may have sent the reply.
      const reply = await replies.find({ postid: post.parent, userid: post.userid })
      if (!reply) return close()
      const files = await replies.restoreFiles(reply)
      draft.reset({ subject: reply.subject, text: reply.message, files })
      const [key, postid] = [keyOf(post), post.parent]
      target.value = { key, post, postid, isEditing: true, waiting: reply }
    }
    if (!(await util.perform(open, 'qx.core.errorloadingcontent'))) close()
  }

  async function send() {
    const { postid, waiting = 'nothing' } = target.value ?? {}
    const written = await draft.read()
    if (!written || !postid) return
    const { files, ...text } = written
    const { instance: forumid, userid, discussionid } = item()
    const { forum, courseId: courseid = 0 } = thread() ?? {}
    const place = { postid, discussionid, forumid, name: forum?.name ?? '', courseid, userid }
    const reply = { ...place, ...text, options: {}, timecreated: deviceTime() }
    let isSent = false
    const work = async () => (isSent = await sync.replyPost(reply, files, waiting))
    if (!(await editing.save(work, 'qxa.mod_forum.couldnotadd'))) return
    finish()
    editing.tellSaved(isSent)
  }

  async function cancel() {
    if (await draft.mayDrop()) close()
  }

  /** Deletes the waiting reply that is being edited. */
  async function discard() {
    const { waiting } = target.value ?? {}
    if (waiting && (await editing.discard(() => sync.discard(item(), replies, waiting)))) finish()
  }

  function finish() {
    close()
    const { instance: forumid, discussionid } = item()
    const data = { forumid, discussionid, cmid: thread()?.cmid }
    qx.$qxEvents.trigger(qxaModForumReplyDiscussionEvent, data)
  }

  return { draft, target, shownReplies, showReply, editReply, send, cancel, discard }
}
