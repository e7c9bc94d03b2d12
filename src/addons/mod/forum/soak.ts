/*
 * Plays a user who writes at random in one forum, for a soak test, and looks up in the site's
 * state what has arrived. Topics and replies share `fillIn`, which writes, edits or discards a
 * post and puts a mark into its message, by which `findPosts` recognises it later. Twins carry no
 * mark in their text, so they are found by their author and subject alone. All three save through
 * the forum's synchronisation, and so may leave a post waiting on the device.
 */
import { filesAt, type Piece, type SiteState, type SoakKind, type User } from '@/testing/soak/kind'
import { reviseFiles, reviseText } from '@/testing/soak/writing'
import type { WaitingStore } from '@/core/background/waiting-store'
import type { Attachment } from '@/core/files/attachments'
import {
  qxaModForumOfflineDiscussionsStore,
  qxaModForumOfflineRepliesStore,
  type WaitingPost,
} from './sync/offline'
import { itemOf } from './sync/sync'

/** "Field notes", which has separate groups. */
const forum = { forumid: 2, courseid: 2, name: 'Field notes' }
/**
 * Goes to the groups service, while `forum.forumid` goes to the forum service. The two ids are not
 * interchangeable.
 */
const moduleId = 131

/**
 * Both the subject and the message of a twin. Topics with this subject are left out when a waiting
 * discussion is chosen for editing, since `fillIn` would write a mark into them.
 */
const twinText = 'Same question here'

/** `parent` is 0 for a discussion. */
type Data = { parent: number }

/** How one post is saved, and where it waits. */
interface Form<P extends WaitingPost> {
  store: WaitingStore<P>
  /** Matches the post's waiting record. */
  key: Partial<P>
  parent: number
  /** The post without its texts. */
  post: P
  /**
   * Gets the post with its texts filled in, unlike the field `post` above.
   */
  send(post: P, files: Attachment[]): Promise<unknown>
}

const discussions: SoakKind<Data> = {
  name: 'discussion',
  writes: ['mod_forum_add_discussion'],
  stores: [qxaModForumOfflineDiscussionsStore],
  isFinal: true,
  prepare: ({ qx }) => qx.$qxGroups.getActivityAllowedGroups(moduleId),

  async act(user) {
    const { qx, userid, random } = user
    const { discussions: store } = qx.$qxaModForumOffline
    const own = (await store.list({ userid })).filter(({ subject }) => subject !== twinText)
    // With a count of 0, or when nothing of the user's waits, `waiting` is undefined and a new
    // topic is begun.
    const [waiting] = random.some(own, random.int(0, 1))
    const { id: groupid } = random.pick(await qx.$qxGroups.getActivityAllowedGroups(moduleId))
    const post = waiting ?? { ...emptyPost(userid), groupid }
    // The key takes its time from the post. That of a waiting topic matches its record, so
    // `fillIn` edits it; a new topic has the current time and is saved as another record.
    await fillIn(user, {
      store,
      key: { forumid: forum.forumid, userid, timecreated: post.timecreated },
      parent: 0,
      post,
      send: (post, files) => qx.$qxaModForumSync.addNewDiscussion(post, files),
    })
  },

  find: findPosts,
}

const replies: SoakKind<Data> = {
  name: 'reply',
  writes: ['mod_forum_add_discussion_post'],
  stores: [qxaModForumOfflineRepliesStore],
  isFinal: true,
  prepare: listParents,

  async act(user) {
    const { qx, userid, random } = user
    const { discussionid, postid } = random.pick(await listParents(user))
    // The key has no time, so a reply that already waits below the picked post is edited, and no
    // second one is begun.
    await fillIn(user, {
      store: qx.$qxaModForumOffline.replies,
      key: { postid, userid },
      parent: postid,
      post: { ...emptyPost(userid), discussionid, postid },
      send: (post, files) => qx.$qxaModForumSync.replyPost(post, files),
    })
  },

  find: findPosts,
}

/** Topics in the same words, which nothing but their ids on the site tells apart. */
const twins: SoakKind = {
  name: 'twin',
  writes: ['mod_forum_add_discussion'],
  stores: [qxaModForumOfflineDiscussionsStore],
  isFinal: true,
  prepare: discussions.prepare,

  async act({ qx, userid, random, mark, save }) {
    const { $qxaModForumSync: sync } = qx
    const [{ id: groupid }] = await qx.$qxGroups.getActivityAllowedGroups(moduleId)
    for (let count = random.int(1, 2); count > 0; count--) {
      const post = { ...emptyPost(userid), groupid, subject: twinText, message: twinText }
      const warnsAt = { component: sync.component, id: sync.warningsIdOf(itemOf(post)) }
      const same = { isUnmarked: true, words: twinText, sentText: twinText }
      // The mark is registered but not written into the post; `isUnmarked` and the words stand in
      // for it.
      const work = { mark: mark(), data: undefined, warnsAt, ...same }
      await save(work, () => sync.addNewDiscussion(post, []))
    }
  },

  find: ({ userid }, state) =>
    state.discussions
      .map(({ posts: [first] }) => first)
      .filter((post) => post.userid === userid && post.subject === twinText)
      .map(({ id }) => ({ id })),
}

function emptyPost(userid: number) {
  return { ...forum, userid, subject: '', message: '', options: {}, timecreated: Date.now() }
}

/** A few posts, so that replies meet: the first of the three oldest discussions. */
async function listParents({ qx }: User<Data>) {
  const { discussions } = await qx.$qxaModForum.getDiscussions(forum.forumid)
  // Without the comparison, numbers would be sorted as text, with 10 before 9.
  const ids = discussions.map(({ discussion }) => discussion).sort((a, b) => a - b)
  const firstPosts = ids.slice(0, 3).map(async (discussionid) => {
    const posts = await qx.$qxaModForum.getDiscussionPosts(discussionid)
    // Ids grow with time, so the lowest one in a discussion is that of its first post.
    return { discussionid, postid: Math.min(...posts.map(({ id }) => id)) }
  })
  return Promise.all(firstPosts)
}

/** Writes a new post, or edits or discards the one that waits. After a failure it may try again. */
async function fillIn<P extends WaitingPost>(user: User<Data>, form: Form<P>) {
  const { $qxaModForumSync: sync, $qxSyncBlock: blocks } = user.qx
  const { random } = user
  const item = itemOf(form.post)
  const isEditing = await form.store.has(form.key)
  // The block comes before the wait, so that no new synchronisation can start between the two and
  // send the post while it is edited.
  if (isEditing) blocks.blockOperation(sync.component, sync.idOf(item))
  try {
    if (isEditing) await sync.waitForSync(sync.idOf(item))
    // Looked up again, because a synchronisation that was running may have sent the post. In that
    // case `waiting` is undefined and the texts are written as for a new post.
    const waiting = await form.store.find(form.key)
    const mark = user.mark()
    // A message may have been revised several times, so the latest piece whose mark it holds is
    // the one being replaced.
    const edited = user.pieces.findLast(({ mark }) => waiting?.message.includes(mark))
    // An edit stays in the slot of the piece it replaces; a new post opens a slot under its own
    // mark.
    const slot = edited?.slot ?? mark
    if (waiting && random.chance(0.25)) {
      return await user.discard(slot, () => sync.discard(item, form.store, waiting))
    }
    const files = await reviseFiles(user, waiting ? await form.store.restoreFiles(waiting) : [], 2)
    const message = reviseText(user, mark, waiting?.message)
    const subject = waiting?.subject ?? user.words()
    // The empty options replace those of a waiting topic, whose attachments are passed separately
    // as `files`.
    const post = { ...form.post, subject, message, options: {} }
    const warnsAt = { component: sync.component, id: sync.warningsIdOf(item) }
    const work = { mark, slot, files, data: { parent: form.parent }, warnsAt }
    // A second attempt reuses the same post, mark and files, so both attempts count as one piece
    // of work.
    const save = () => user.save(work, () => form.send(post, files))
    if (!(await save()) && random.chance(0.6)) await save()
  } finally {
    blocks.unblockOperation(sync.component, sync.idOf(item))
  }
}

function findPosts({ mark, userid, data }: Piece<Data>, state: SiteState) {
  return state.discussions
    .flatMap(({ posts }) => posts)
    .filter((post) => post.userid === userid && post.parent === data.parent)
    .filter(({ message }) => message.includes(mark))
    .map(({ id }) => ({ id, files: filesAt(state, `mod_forum/attachment/${id}`) }))
}

export default [discussions, replies, twins]
