import { qxUserProfileState } from '../user/constants'

/** The initial pages that a site offers. `hasSiteHome` may need a request. */
export interface FirstPages {
  /** The user wants to start with the site home. */
  prefersSiteHome: boolean
  hasDashboard: boolean
  hasCourseList: boolean
  hasSiteHome(): Promise<boolean>
}

/** The state that a signed-in user sees first. */
export async function chooseInitialPage(pages: FirstPages): Promise<string> {
  const { hasDashboard, hasCourseList } = pages
  const wantsSiteHome = pages.prefersSiteHome || (!hasDashboard && !hasCourseList)
  if (wantsSiteHome && (await pages.hasSiteHome())) return 'site.frontpage'
  if (hasDashboard) return 'site.myoverview'
  return hasCourseList ? 'site.qx_courses' : qxUserProfileState
}
