/*
 * Puts the content of all the other modules together into the initial state of a site. A caller
 * picks an entry of siteMakers and passes the site's address, which goes into the settings and the
 * links in messages. Every kind of site runs through makeCollege and has the same people, courses
 * and files; they differ in their settings alone.
 */
import { siteArea } from '../areas.ts'
import type { BareState, StoredFile } from '../state.ts'
import { badgeImage, makeBadges } from './badges.ts'
import { makeBiology } from './biology.ts'
import { makeCalendarEvents } from './calendar.ts'
import {
  makeCatalogue,
  makeCatalogueCategories,
  makeCatalogueFiles,
  makeCatalogueModules,
} from './catalogue.ts'
import { makeCategories, makeCourseFiles, makeCourses, makeGroups } from './courses.ts'
import { makeComments } from './comments.ts'
import { makeCompetencies } from './competencies.ts'
import { makeCompletionRules } from './course-completion.ts'
import { makeDevices } from './devices.ts'
import { makeGradebook } from './grades.ts'
import { makeNotifications } from './notifications.ts'
import { makeMessaging } from './messages.ts'
import { makeNotes } from './notes.ts'
import { makePeople, makePictures } from './people.ts'
import { makePrivateFiles } from './private-files.ts'
import { academySettings, collegeSettings } from './settings.ts'

/** The sites that can be opened. */
export const siteMakers = {
  // Wrapped so that callers can pass only the address; the optional settings of makeCollege stay
  // internal.
  college: (url: string) => makeCollege(url),
  academy: makeAcademy,
  /** The folder `odd/` makes its answers as unusual as those of real sites may be. */
  odd: (url: string) => makeCollege(url, { ...collegeSettings(url), sitename: 'Oddfield College' }),
}

/**
 * Follows the keys above, so a new maker extends this type by itself.
 */
export type SiteKind = keyof typeof siteMakers

/** A site with username and password login. */
function makeCollege(url: string, settings = collegeSettings(url)): BareState {
  // Kept in a variable because the pictures are made from the same users that go into the state;
  // badges are kept for their images likewise.
  const users = makePeople()
  const badges = makeBadges()
  // Sessions, login keys, letters and captchas start empty and are new objects for each site. The
  // add-on package is one constant shared by all sites, so treat it as read-only. It is declared
  // further down, which works because makers run after the module has loaded.
  return {
    settings,
    users,
    categories: [...makeCategories(), ...makeCatalogueCategories()],
    courses: [...makeCourses(settings.sitename), ...makeCatalogue()],
    modules: [...makeBiology(), ...makeCatalogueModules()],
    groups: makeGroups(),
    ...makeGradebook(),
    ...makeCompetencies(),
    completionRules: makeCompletionRules(),
    badges,
    notes: makeNotes(),
    comments: makeComments(),
    devices: makeDevices(),
    ...makeMessaging(url),
    notifications: makeNotifications(),
    calendarEvents: makeCalendarEvents(),
    files: [
      ...makePictures(users),
      ...makeCourseFiles(),
      ...makeCatalogueFiles(),
      ...makePrivateFiles(),
      ...badges.map(badgeImage),
      addonPackage,
    ],
    sessions: {},
    loginKeys: {},
    letters: [],
    captchas: {},
  }
}

/** A site with SSO login and the additional mobile plug-in. */
function makeAcademy(url: string): BareState {
  return makeCollege(url, academySettings(url))
}

/** The package of the example remote add-on. */
const addonPackage: StoredFile = {
  area: siteArea('tool_mobile/addons'),
  path: '/',
  name: 'local_oakfield-pondwatch.zip',
  source: { packed: 'addon' },
  timemodified: 0,
}
