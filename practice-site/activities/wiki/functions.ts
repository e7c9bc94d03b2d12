/*
 * Answers the wiki's web service calls. Each call opens its wiki, subwiki or page through the
 * helpers of access.ts, and then reads the shared site state or changes it in place. Editing takes
 * two steps: one call hands out the source and locks the page for a short time, and a later call
 * stores the new text and removes the lock. Source is cut at headings by splitAtSection and
 * becomes HTML through renderPage only when a page is shown.
 */
import { areaOf } from '../../areas.ts'
import { now } from '../../content/dates.ts'
import { describeFile, filesIn } from '../../files/files.ts'
import { define, type Call, type Functions } from '../../functions/define.ts'
import { flag, int, optional, record, text } from '../../parameters.ts'
import { nextId } from '../../records.ts'
import { need, Refusal } from '../../refusal.ts'
import type { CourseModule } from '../../state.ts'
import { defineList, defineView, describeInstance, openInstance, reportView } from '../modules.ts'
import {
  checkMayEdit,
  findWiki,
  listSubwikis,
  mayEdit,
  notCreated,
  openPage,
  openSubwiki,
} from './access.ts'
import type { Subwiki } from './content.ts'
import { renderPage, splitAtSection } from './markup.ts'

/** Seconds for which an edit lock holds unless it is renewed. */
const lockTime = 35

/**
 * Names a subwiki by its wiki, group and user. Leaving out the last two means group -1 and user 0.
 */
const owner = { wikiid: int, groupid: optional(int, -1), userid: optional(int, 0) }
const listOptions = record({
  sortby: optional(text),
  sortdirection: optional(text),
  includecontent: optional(int),
})

/**
 * Module 21 and subwiki 3 give `/10021/mod_wiki/attachments/3`. The file list and the page text
 * share this path, so they have to change together.
 */
const fileArea = (module: CourseModule, { id }: Subwiki) =>
  areaOf('module', module.id, `mod_wiki/attachments/${id}`)

/** Refuses while somebody else holds the page's lock. */
function openForEditing(call: Call, pageid: number) {
  // The caller's own lock doesn't stop them, which lets them renew it or save. A lock also ends by
  // itself: one taken at second 1000 holds until 1035, and from 1035 on anybody who may edit gets
  // through.
  const { subwiki, page } = openPage(call, pageid)
  checkMayEdit(call, subwiki)
  if (page.lock && page.lock.userid !== call.user.id && page.lock.until > now()) {
    throw new Refusal('pageislocked', 'Somebody else is editing this page. Try again in a moment.')
  }
  return page
}

export const wikiFunctions: Functions = {
  mod_wiki_get_wikis_by_courses: defineList('wiki', 'wikis', (call, module) => ({
    ...describeInstance(call, module),
    firstpagetitle: findWiki(call, module.instance).firstpagetitle,
  })),

  mod_wiki_get_subwikis: define({ wikiid: int }, (call, { wikiid }) => ({
    subwikis: listSubwikis(call, openInstance(call, 'wiki', wikiid)).map((subwiki) => {
      // Sites send these ids as numbers or as text.
      const [id, groupid, userid] = [subwiki.id, subwiki.groupid, subwiki.userid].map(String)
      return { id, wikiid, groupid, userid, canedit: mayEdit(call, subwiki) }
    }),
    warnings: [],
  })),

  mod_wiki_get_subwiki_pages: define({ ...owner, options: optional(listOptions) }, (call, ids) => {
    // `firstpage` compares titles, as the wiki knows its first page by title and not by id.
    // `contentsize` counts UTF-8 bytes, so "é" adds 2. Sorting works on the new array from `map`
    // and leaves the stored order of the pages alone.
    const { subwiki } = openSubwiki(call, ids)
    const { firstpagetitle } = findWiki(call, ids.wikiid)
    const pages = subwiki.pages.map(({ id, title, timemodified, content }) => ({
      id,
      title,
      timemodified,
      subwikiid: subwiki.id,
      firstpage: title === firstpagetitle,
      contentsize: Buffer.byteLength(content),
    }))
    return { pages: pages.sort((a, b) => a.title.localeCompare(b.title)), warnings: [] }
  }),

  mod_wiki_get_subwiki_files: define(owner, (call, ids) => {
    const { module, subwiki } = openSubwiki(call, ids)
    const files = filesIn(call.state, fileArea(module, subwiki))
    return { files: files.map((file) => describeFile(call.site, file)), warnings: [] }
  }),

  mod_wiki_get_page_contents: define({ pageid: int }, (call, { pageid }) => {
    const { module, subwiki, page } = openPage(call, pageid)
    const { id: subwikiid, wikiid, groupid, userid } = subwiki
    // Links are made afresh on each call, so a `[[Title]]` that led to the creation form leads to
    // the page once that page exists.
    const rendered = renderPage(call.site.url, subwiki, page)
    return {
      page: {
        id: page.id,
        wikiid,
        subwikiid,
        groupid,
        userid,
        title: page.title,
        cachedcontent: call.text(rendered, fileArea(module, subwiki)),
        caneditpage: mayEdit(call, subwiki),
      },
      warnings: [],
    }
  }),

  mod_wiki_get_page_for_editing: define(
    { pageid: int, section: optional(text), lockonly: optional(flag, false) },
    (call, { pageid, section, lockonly }) => {
      const page = openForEditing(call, pageid)
      // The text is cut out before the lock is set, so an unknown section is refused without
      // locking the page. With `lockonly` the section isn't looked up at all; the call just starts
      // the 35 seconds again.
      const content = lockonly ? undefined : splitAtSection(page.content, section).text
      page.lock = { userid: call.user.id, until: now() + lockTime }
      return { pagesection: { content, version: page.version }, warnings: [] }
    },
  ),

  mod_wiki_edit_page: define(
    { pageid: int, content: text, section: optional(text) },
    (call, { pageid, content, section }) => {
      const page = openForEditing(call, pageid)
      // The heading itself stays in `before`, so the new content replaces only what is below it.
      // Saving "new" to section A of `<h3>A</h3>one<h3>B</h3>two` gives
      // `<h3>A</h3>new<h3>B</h3>two`. Without a section both ends are empty and the whole page is
      // replaced. An unknown section throws here, before the page has changed.
      const { before, after } = splitAtSection(page.content, section)
      page.content = before + content + after
      page.version++
      page.timemodified = now()
      delete page.lock
      return { pageid, warnings: [] }
    },
  ),

  mod_wiki_new_page: define(
    {
      title: text,
      content: text,
      contentformat: optional(text),
      subwikiid: optional(int),
      ...owner,
      wikiid: optional(int, 0),
    },
    (call, { title, content, subwikiid, ...ids }) => {
      const { subwikis } = call.state
      const named = subwikis.find(({ id }) => id === subwikiid)
      // A subwiki carries `wikiid`, `groupid` and `userid` itself, so a found one can stand in for
      // the ids. A `subwikiid` of 0 counts as absent, and then the ids of the call decide.
      const { subwiki } = openSubwiki(call, subwikiid ? need(named, `subwiki ${subwikiid}`) : ids)
      checkMayEdit(call, subwiki)
      if (subwiki.pages.some((page) => page.title === title)) {
        throw new Refusal('pageexists', 'This page already exists.')
      }
      // A subwiki that doesn't exist yet is stored only now, with its first page. The checks above
      // come first, so a refused call leaves no empty subwiki behind.
      if (subwiki.id === notCreated) {
        subwiki.id = nextId(subwikis)
        subwikis.push(subwiki)
      }
      // Page ids run through the subwikis of all wikis together, because other calls find a page
      // by `pageid` alone.
      const id = nextId(subwikis.flatMap(({ pages }) => pages))
      subwiki.pages.push({ id, title, content, version: 1, timemodified: now() })
      return { pageid: id, warnings: [] }
    },
  ),

  mod_wiki_view_wiki: defineView('wiki', 'wikiid'),

  mod_wiki_view_page: define({ pageid: int }, (call, { pageid }) => {
    reportView(call, openPage(call, pageid).module)
    return { status: true, warnings: [] }
  }),
}
