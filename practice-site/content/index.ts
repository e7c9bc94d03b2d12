import { siteArea } from '../areas.ts'
import type { SiteState, StoredFile } from '../state.ts'
import { makeBiology, makeBiologyFiles } from './biology.ts'
import { makeCategories, makeCourseFiles, makeCourses, makeGroups } from './courses.ts'
import { makeOtherFiles, makeOthers } from './others.ts'
import { makePeople, makePictures } from './people.ts'
import { makePrivateFiles } from './private-files.ts'
import { academySettings, collegeSettings } from './settings.ts'

/** The sites that can be opened. */
export const siteMakers = {
  college: (url: string) => makeCollege(url),
  academy: makeAcademy,
}

export type SiteKind = keyof typeof siteMakers

/** A site where people sign in inside the application. */
function makeCollege(url: string, settings = collegeSettings(url)): SiteState {
  const users = makePeople()
  return {
    settings,
    users,
    categories: makeCategories(),
    courses: makeCourses(settings.sitename),
    modules: [...makeBiology(foreignUrl(url)), ...makeOthers()],
    groups: makeGroups(),
    files: [
      ...makePictures(users),
      ...makeCourseFiles(),
      ...makeBiologyFiles(foreignUrl(url)),
      ...makeOtherFiles(),
      ...makePrivateFiles(),
      addonPackage,
    ],
    sessions: {},
    loginKeys: {},
    letters: [],
    captchas: {},
  }
}

/** A site where people sign in through a browser, with the additional mobile plug-in. */
function makeAcademy(url: string): SiteState {
  return makeCollege(url, academySettings(url))
}

/** An add-on that the site brings to the application. */
const addonPackage: StoredFile = {
  area: siteArea('tool_mobile/addons'),
  path: '/',
  name: 'local_oakfield-pondwatch.zip',
  source: { packed: 'addon' },
  timemodified: 0,
}

/** The same server under another name, which makes it somebody else's site. */
function foreignUrl(url: string): string {
  const address = new URL(`${url}/elsewhere`)
  address.hostname = address.hostname === 'localhost' ? '127.0.0.1' : 'localhost'
  return address.href
}
