/*
 * Returns one page of the comments on an item of an activity, with author names and formatted
 * times. Access follows the course of the activity, and the comments keep the order they have in
 * the site state.
 */
import { int, optional, text } from '../parameters.ts'
import { checkMayEnter, findCourse, findModule, fullName } from '../records.ts'
import { need, Refusal } from '../refusal.ts'
import { define, type Functions } from './define.ts'

/**
 * Page numbers start at 0, so page 2 covers the matches at positions 30 to 44. A page past the end
 * is empty.
 */
const perPage = 15
/**
 * Without a timeZone option the times appear in the time zone of the process.
 */
const timeFormat = new Intl.DateTimeFormat('en-GB', { dateStyle: 'medium', timeStyle: 'short' })

export const commentFunctions: Functions = {
  core_comment_get_comments: define(
    {
      contextlevel: text,
      instanceid: int,
      component: text,
      itemid: int,
      area: optional(text, ''),
      page: optional(int, 0),
    },
    (call, { contextlevel, instanceid, component, itemid, area, page }) => {
      const { site, state } = call
      if (contextlevel !== 'module') {
        throw new Refusal('invalidcontext', 'Only activities have comments on this site.')
      }
      // The instance id is that of the course module, because the context level can be nothing but
      // a module here.
      checkMayEnter(findCourse(state, findModule(state, instanceid).course), call.user)
      // All four fields have to match, since one activity can hold comments of several components,
      // areas and items.
      const comments = state.comments
        .filter((one) => one.cmid === instanceid && one.itemid === itemid)
        .filter((one) => one.component === component && one.area === area)
        .slice(page * perPage, (page + 1) * perPage)
        .map(({ id, userid, content, timecreated }) => ({
          id,
          userid,
          fullname: fullName(
            need(
              state.users.find((user) => user.id === userid),
              'author',
            ),
          ),
          profileurl: `${site.url}/user/view.php?id=${userid}`,
          time: timeFormat.format(timecreated * 1000),
          timecreated,
          content: call.text(content),
        }))
      return { comments, warnings: [] }
    },
  ),
}
