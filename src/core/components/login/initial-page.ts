/** The state of a user's profile, the one page that every site has. */
export const profileState = 'site.qx_user-profile'

/** What a site offers as its first page. Asking for the site home can take a call to the site. */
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
  return hasCourseList ? 'site.qx_courses' : profileState
}
