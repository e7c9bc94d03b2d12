/*
 * Answers the forum calls: listing, reading, starting, replying and marking as read. Each handler
 * opens the module or discussion first, which settles access, then asks the access rules about the
 * action, and only then changes the state. New discussions and replies share makePost, which
 * builds a post but leaves storing it to its caller.
 */
import { allParticipants } from '../../../src/addons/mod/forum/wire.ts'
import { now } from '../../content/dates.ts'
import { saveDraft } from '../../files/drafts.ts'
import { define, type Call, type Functions } from '../../functions/define.ts'
import { flag, int, list, optional, record, text, type Values } from '../../parameters.ts'
import { pageOf } from '../../records.ts'
import { Refusal } from '../../refusal.ts'
import type { CourseModule } from '../../state.ts'
import {
  complete,
  defineByCourses,
  defineView,
  openInstance,
  ownGroups,
  teaches,
} from '../modules.ts'
import { findForum, mayAdd, mayReply, openDiscussion, visibleDiscussions } from './access.ts'
import { nextDiscussionId, nextPostId, type Post } from './content.ts'
import { attachmentArea, describeDiscussion, describeForum, describePost } from './describe.ts'

const postShape = {
  subject: text,
  message: text,
  options: optional(list(record({ name: text, value: text })), []),
}
type Sent = Values<typeof postShape>

/**
 * Options arrive as name and value pairs, both text. The first match counts, and a missing option
 * gives undefined.
 */
function optionOf({ options }: Sent, name: string): string | undefined {
  return options.find((option) => option.name === name)?.value
}

/** Checks a new post and takes over its attachments. */
function makePost(call: Call, module: CourseModule, parent: number, sent: Sent): Post {
  const { subject, message } = sent
  if (!subject.trim() || !message.trim()) {
    throw new Refusal('emptypost', 'A post needs a subject and a message.')
  }
  // The id is not reserved: it stays free until the caller stores the post, so each post must be
  // pushed before the next one is made. It is needed this early because it names the attachment
  // area.
  const id = nextPostId(call.state)
  const draftId = optionOf(sent, 'attachmentsid')
  if (draftId !== undefined) {
    const { maxattachments: maxFiles, maxbytes: maxBytes } = findForum(call, module)
    const area = attachmentArea(module, id)
    // Runs before complete, so a draft that is refused leaves the activity uncompleted and no post
    // behind.
    saveDraft(call, int.read(draftId, 'attachmentsid'), area, { maxFiles, maxBytes })
  }
  complete(module, call.user.id)
  return { id, parent, userid: call.user.id, created: now(), subject, message }
}

const discussionShape = { ...postShape, forumid: int, groupid: optional(int) }

function addDiscussion(call: Call, sent: Values<typeof discussionShape>) {
  const module = openInstance(call, 'forum', sent.forumid)
  // Without group mode the sent group is ignored and the discussion goes to all participants. With
  // it, a group of 0 or none means the caller's first own group. A caller without groups falls
  // back to all participants, which mayAdd then allows only to teachers.
  const chosen = module.groupmode && (sent.groupid || ownGroups(call, module)[0])
  const groupid = chosen || allParticipants
  if (!mayAdd(call, module, groupid)) {
    throw new Refusal('cannotcreatediscussion', 'You may not start a discussion here.')
  }
  const wantsPin = flag.read(optionOf(sent, 'discussionpinned') ?? '', 'discussionpinned')
  const id = nextDiscussionId(call.state)
  // Built before the push below, so an empty subject or a refused attachment does not leave a
  // discussion without posts.
  const posts = [makePost(call, module, 0, sent)]
  // A pin requested by anyone but a teacher is dropped silently; the discussion is still created.
  const pinned = wantsPin && teaches(call, module)
  call.state.discussions.push({ id, forumid: sent.forumid, groupid, pinned, posts, readUntil: {} })
  return { discussionid: id, warnings: [] }
}

function addReply(call: Call, sent: Sent & { postid: number }) {
  // The post being answered may sit anywhere in the thread, so the search covers every post and
  // not just the first ones.
  const { discussion, module } = openDiscussion(call, ({ posts }) =>
    posts.some(({ id }) => id === sent.postid),
  )
  // Checked before makePost, so that a refused reply neither saves attachments nor completes the
  // activity.
  if (!mayReply(call, module, discussion)) {
    const reason = discussion.locked ? 'This discussion is locked.' : 'You may not reply here.'
    throw new Refusal('nopostforum', reason)
  }
  const post = makePost(call, module, sent.postid, sent)
  // Appending keeps the first post at index 0.
  discussion.posts.push(post)
  return { postid: post.id, warnings: [] }
}

export const forumFunctions: Functions = {
  mod_forum_get_forums_by_courses: defineByCourses('forum', (call, modules) =>
    modules.map((module) => describeForum(call, module)),
  ),

  mod_forum_get_forum_discussions_paginated: define(
    { forumid: int, sortby: text, sortdirection: text, page: int, perpage: int },
    (call, { forumid, page, perpage }) => {
      const module = openInstance(call, 'forum', forumid)
      // Pinned discussions come first, then those with the newest post, then the higher id. The
      // field note guide, last answered 316 hours ago, thus stands above the pond eggs, answered 2
      // hours ago. Sorting has to precede pageOf, or each page would have an order of its own.
      const discussions = visibleDiscussions(call, module)
        .map((discussion) => describeDiscussion(call, module, discussion))
        .sort((a, b) => +b.pinned - +a.pinned || b.timemodified - a.timemodified || b.id - a.id)
      return { discussions: pageOf(discussions, page, perpage), warnings: [] }
    },
  ),

  mod_forum_get_forum_discussion_posts: define({ discussionid: int }, (call, { discussionid }) => {
    const { discussion, module } = openDiscussion(call, ({ id }) => id === discussionid)
    const posts = discussion.posts.map((post) => describePost(call, module, discussion, post))
    // Sorts the array that map has just created. Sorting discussion.posts itself would move the
    // first post away from index 0.
    return { posts: posts.sort((a, b) => b.created - a.created), warnings: [] }
  }),

  mod_forum_can_add_discussion: define({ forumid: int, groupid: int }, (call, sent) => {
    // A missing right is reported as a false status here, whereas addDiscussion refuses the call.
    const module = openInstance(call, 'forum', sent.forumid)
    return {
      status: mayAdd(call, module, sent.groupid),
      canpindiscussions: teaches(call, module),
      cancreateattachment: findForum(call, module).maxattachments > 0,
      warnings: [],
    }
  }),

  mod_forum_add_discussion: define(discussionShape, addDiscussion),
  mod_forum_add_discussion_post: define({ ...postShape, postid: int }, addReply),
  mod_forum_view_forum: defineView('forum', 'forumid'),

  mod_forum_view_forum_discussion: define({ discussionid: int }, (call, { discussionid }) => {
    const { discussion } = openDiscussion(call, ({ id }) => id === discussionid)
    // Fetching the posts does not mark them as read; only this call does. Since isRead compares
    // with "at most", a post from this very second counts as read too.
    discussion.readUntil[call.user.id] = now()
    return { status: true, warnings: [] }
  }),
}
