/*
 * Turns stored forums, discussions and posts into the records that the web service functions
 * return. A described discussion is its described first post plus totals over the whole thread.
 * What depends on the caller, such as the right to reply or the unread count, is worked out anew
 * for each call.
 */
import { areaOf } from '../../areas.ts'
import { describeFile, filesIn, pictureOf } from '../../files/files.ts'
import type { Call } from '../../functions/define.ts'
import { escape } from '../../html.ts'
import { findAuthor, fullName } from '../../records.ts'
import type { CourseModule } from '../../state.ts'
import { describeInstance, ownGroups } from '../modules.ts'
import { findForum, mayAdd, mayReply, visibleDiscussions } from './access.ts'
import type { Discussion, Post } from './content.ts'

/**
 * makePost saves uploads in this area and describePost lists them from it, so both must build the
 * name here.
 */
export function attachmentArea(module: CourseModule, postId: number): string {
  return areaOf('module', module.id, `mod_forum/attachment/${postId}`)
}

/**
 * The forum record is spread after the instance, so its fields win where names coincide. For
 * module 131 the id is 2 and the cmid is 131.
 */
export function describeForum(call: Call, module: CourseModule) {
  return {
    ...describeInstance(call, module),
    ...findForum(call, module),
    cmid: module.id,
    numdiscussions: visibleDiscussions(call, module).length,
    cancreatediscussions: mayAdd(call, module, ownGroups(call, module)[0]),
  }
}

/**
 * The subject is plain text and gets escaped, while the message is HTML already. The message is
 * passed on with the area of its own pictures, which is separate from the attachments.
 */
export function describePost(call: Call, module: CourseModule, discussion: Discussion, post: Post) {
  const { id, parent, userid, created, subject, message } = post
  const author = findAuthor(call.state, userid)
  const files = filesIn(call.state, attachmentArea(module, id))
  return {
    id,
    discussion: discussion.id,
    parent,
    userid,
    userfullname: fullName(author),
    userpictureurl: pictureOf(call.site, author),
    created,
    modified: created,
    subject: escape(subject),
    message: call.text(message, areaOf('module', module.id, `mod_forum/post/${id}`)),
    messageformat: 1,
    attachment: Number(files.length > 0),
    attachments: files.map((file) => describeFile(call.site, file)),
    canreply: mayReply(call, module, discussion),
    postread: isRead(call, module, discussion, post),
  }
}

/**
 * Needs at least one post, as reduce throws on an empty array without a start value. The id in the
 * result is that of the first post; the discussion's own id is in the discussion field.
 */
export function describeDiscussion(call: Call, module: CourseModule, discussion: Discussion) {
  // Without the default, an undefined pin would turn the subtraction in the list's sort into NaN,
  // and the pin would count for nothing.
  const { posts, groupid, pinned = false, locked = false } = discussion
  // The last array element need not be the newest post, because seeded threads are stored branch
  // by branch. On equal times the later element wins.
  const last = posts.reduce((latest, post) => (post.created >= latest.created ? post : latest))
  const modifier = findAuthor(call.state, last.userid)
  return {
    ...describePost(call, module, discussion, posts[0]),
    groupid,
    pinned,
    locked,
    timemodified: last.created,
    usermodified: modifier.id,
    usermodifiedfullname: fullName(modifier),
    usermodifiedpictureurl: pictureOf(call.site, modifier),
    numreplies: String(posts.length - 1),
    numunread: posts.filter((post) => !isRead(call, module, discussion, post)).length,
  }
}

/**
 * In a forum without tracking everything counts as read, and so do the caller's own posts. A user
 * who never opened the discussion falls back to 0, which leaves all other posts unread.
 */
function isRead(call: Call, module: CourseModule, { readUntil }: Discussion, post: Post): boolean {
  const { id } = call.user
  if (!findForum(call, module).istracked || post.userid === id) return true
  return post.created <= (readUntil[id] ?? 0)
}
