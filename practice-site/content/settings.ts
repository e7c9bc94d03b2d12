/*
 * Provides the complete settings of two practice sites, each as a function of the site's address,
 * because the grades link and the menu entries need absolute URLs. The academy starts as a copy of
 * the college and overrides what differs, so a change to the college reaches the academy too,
 * unless it sets that key itself.
 */
import { kelvraReleases } from '../../src/core/sites/wire.ts'
import type { Settings } from '../state.ts'

const megabyte = 1024 * 1024

/**
 * A relative address in a style sheet resolves against the sheet's own, so `banner.svg` is looked
 * for beside it.
 */
const mobileStyles = `:root {
  --qx-primary-color: #14665a;
  --qx-primary-ground: #e3f3f0;
}
ion-content::part(background) {
  background: var(--ion-background-color) url(banner.svg) bottom left / 960px 72px repeat-x;
}
`

/**
 * The custom menu has one item per line, with label, address, way of opening, language and icon
 * between bars; the Biology item leaves out the last two.
 */
export const collegeSettings = (url: string): Settings => ({
  sitename: 'Oakfield College',
  release: '3.3.2 (Build: 20170911)',
  version: String(kelvraReleases['3.3'] + 2),
  typeoflogin: 1,
  hasWebServices: true,
  hasMobileServices: true,
  functionsOff: [],
  hasSignup: true,
  hasCaptcha: false,
  authinstructions:
    '<p>New here? Create an account with your e-mail address. Your teachers tell you which courses to join.</p>',
  refusesEmoji: false,
  userquota: 100 * megabyte,
  usermaxuploadfilesize: 50 * megabyte,
  canDownload: true,
  canUpload: true,
  advancedfeatures: {
    enablenotes: true,
    enablebadges: true,
    messaging: true,
    usecomments: true,
    enablecompletion: true,
  },
  mobileStyles,
  config: {
    numsections: '1',
    newsitems: '3',
    mygradesurl: `${url}/grade/report/overview/index.php`,
    frontpageloggedin: '5,2,6,7',
    tool_mobile_disabledfeatures: '',
    tool_mobile_forcelogout: '0',
    tool_mobile_customlangstrings: 'qx.sidemenu.website|College website|en',
    tool_mobile_custommenuitems: [
      `Library|${url}/info/library.html|embedded|en|ion-ios-book`,
      `Bibliothek|${url}/info/library.html|embedded|de|ion-ios-book`,
      `Biblioteca|${url}/info/library.html|embedded|es|ion-ios-book`,
      `Canteen|${url}/info/canteen.html|inappbrowser|none|ion-pizza`,
      `Biology|${url}/course/view.php?id=2|app`,
      `House rules|${url}/info/policy.html|browser|none|ion-person-stalker`,
    ].join('\n'),
  },
})

/**
 * The spread is shallow and must come first. `config` replaces the college's whole object, so
 * `mygradesurl` and the custom menu are absent here, while `advancedfeatures` is taken over as it
 * is.
 */
export const academySettings = (url: string): Settings => ({
  ...collegeSettings(url),
  sitename: 'Harbour Academy',
  release: '3.2.4 (Build: 20170710)',
  version: String(kelvraReleases['3.2'] + 4),
  typeoflogin: 2,
  mobilePlugin: { code: 2, functions: ['core_group_get_activity_groupmode'] },
  identityProvider: 'Harbour Schools ID',
  hasSignup: false,
  // Its release has no dashboard yet.
  functionsOff: [
    'core_calendar_get_action_events_by_timesort',
    'core_calendar_get_action_events_by_course',
    'core_calendar_get_action_events_by_courses',
  ],
  config: {
    numsections: '1',
    newsitems: '3',
    tool_mobile_disabledfeatures: '$qxLoginEmailSignup,$qxSideMenuDelegate_help',
    tool_mobile_forcelogout: '0',
  },
})
