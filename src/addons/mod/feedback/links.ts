/*
 * Turns web links to feedback pages into screens to open. A shared wrapper looks up the course
 * module named by the link, then hands it to the function paired with the matching pattern, which
 * picks the state and its params.
 */
import { ignore } from '@/kernel/log'
import type { Target } from '@/kernel/navigation/states'
import type { Services } from '@/kernel/services'
import type { ActivityLink, Link } from '@/core/components/course/activity/links'
import type { ModuleBasicInfo } from '@/core/components/course/wire'
import { DISPLAY_ANALYSIS, states } from './constants'

type FindTarget = (module: ModuleBasicInfo, link: Link, qx: Services) => Target | Promise<Target>

/** A link whose `id` names the course module. If its target cannot be found, it opens nothing. */
function moduleLink(pattern: RegExp, findTarget: FindTarget): ActivityLink {
  // Since this is async, an error thrown by `findTarget` becomes a rejection too, so the `catch`
  // in `open` covers it as well as a failed lookup.
  async function resolve(qx: Services, link: Link) {
    const moduleId = parseInt(link.params.id, 10)
    return findTarget(await qx.$qxCourse.getModuleBasicInfo(moduleId, link.site.getId()), link, qx)
  }
  return {
    pattern,
    // Two of the patterns also match a link that has only `gopage` or `showcompleted`. Without an
    // `id` there is no module to look up, so such a link yields undefined.
    open: async (qx, link) =>
      link.params.id ? resolve(qx, link).catch(ignore('follow a feedback link')) : undefined,
  }
}

function screenOf(module: ModuleBasicInfo, state: string, more = {}): Target {
  return { state, params: { module, moduleid: module.id, courseid: module.course, ...more } }
}

const findEntries: FindTarget = async (module, { params, site }, qx) => {
  // With `showcompleted=12`, attempt 12 is read before the screen opens; if that read fails, there
  // is no target.
  if (!params.showcompleted) return screenOf(module, states.respondents)
  const { id: moduleid, instance: feedbackid } = module
  const attemptid = parseInt(params.showcompleted, 10)
  const attempt = await qx.$qxaModFeedback.getAttempt(feedbackid, attemptid, site.getId())
  return { state: states.attempt, params: { moduleid, feedbackid, attempt, attemptid } }
}

export const links: Record<string, ActivityLink> = {
  analysis: moduleLink(/\/mod\/feedback\/analysis\.php.*[&?]id=\d+/, (module) =>
    screenOf(module, states.index, { tab: DISPLAY_ANALYSIS }),
  ),
  complete: moduleLink(/\/mod\/feedback\/complete\.php.*[&?](id|gopage)=\d+/, (module, link) => {
    // A missing `gopage` parses to NaN and is left out of the params. The NaN test keeps page 0,
    // which a truthiness test would drop.
    const page = parseInt(link.params.gopage, 10)
    return screenOf(module, states.form, Number.isNaN(page) ? {} : { page })
  }),
  print: moduleLink(/\/mod\/feedback\/print\.php.*[&?]id=\d+/, (module) =>
    screenOf(module, states.form, { preview: true }),
  ),
  showEntries: moduleLink(
    /\/mod\/feedback\/show_entries\.php.*[&?](id|showcompleted)=\d+/,
    findEntries,
  ),
  showNonRespondents: moduleLink(
    /\/mod\/feedback\/show_nonrespondents\.php.*[&?]id=\d+/,
    (module) => screenOf(module, states.nonrespondents),
  ),
}
