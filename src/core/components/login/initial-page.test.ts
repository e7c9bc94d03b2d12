/*
 * Checks the order in which `chooseInitialPage` falls back from one page to the next, down to the
 * user profile.
 */
import { expect, test } from 'vitest'
import { chooseInitialPage } from './initial-page'

// In the third row the site home is preferred but missing, so the dashboard comes next.
test.each([
  // prefers the site home, has dashboard, course list, site home
  [false, true, false, true, 'site.myoverview'],
  [true, true, false, true, 'site.frontpage'],
  [true, true, false, false, 'site.myoverview'],
  [false, false, true, true, 'site.qx_courses'],
  [false, false, false, true, 'site.frontpage'],
  [false, false, false, false, 'site.qx_user-profile'],
])(
  'wants home %s, dashboard %s, courses %s, home %s: %s',
  async (prefersSiteHome, hasDashboard, hasCourseList, hasHome, state) => {
    const pages = { prefersSiteHome, hasDashboard, hasCourseList, hasSiteHome: async () => hasHome }
    expect(await chooseInitialPage(pages)).toBe(state)
  },
)
