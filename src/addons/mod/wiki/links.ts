/*
 * Declares which wiki URLs open inside the application. A pattern first requires an id in the
 * query, then `isEnabled` looks at the other parameters, the course and the right to edit, and
 * `open` builds the target.
 */
import type { Services } from '@/kernel/services'
import {
  canFindCourse,
  type ActivityLink,
  type Link,
} from '@/core/components/course/activity/links'

/** The `option` of the site's map page that lists all pages. */
const pageListOption = 5

/**
 * Imported on demand, so registering the links does not load the code that resolves them.
 */
const targets = () => import('./link-targets')

function opensEditor(qx: Services, link: Link) {
  return qx.$qxaModWiki.isPluginEnabledForEditing(link.site) && canFindCourse(qx, link)
}

/** "view.php" with an `id` names the module, which the index handler opens. */
function showsPageOrMap({ url, params }: Link): boolean {
  if (!url.includes('/mod/wiki/map.php')) return !params.id
  // `map.php?pageid=7` passes, and so does the same with `option=5`, but `option=1` is refused.
  return params.option === undefined || parseInt(params.option, 10) === pageListOption
}

export const links: Record<string, ActivityLink> = {
  pagemap: {
    pattern: /\/mod\/wiki\/(view|map)\.php.*[&?]pageid=\d+/,
    // `view.php?id=4&pageid=7` matches the pattern, yet is refused here because of its `id`.
    isEnabled: (qx, link) => showsPageOrMap(link) && canFindCourse(qx, link),
    open: async (qx, link) => (await targets()).pageTarget(qx, link),
  },
  create: {
    pattern: /\/mod\/wiki\/create\.php.*[&?]swid=\d+/,
    isEnabled: opensEditor,
    open: async (qx, link) => (await targets()).createTarget(qx, link),
  },
  edit: {
    pattern: /\/mod\/wiki\/edit\.php.*[&?]pageid=\d+/,
    isEnabled: opensEditor,
    open: async (_qx, link) => (await targets()).editTarget(link),
  },
}
