import type { Services } from '@/kernel/services'
import type { Reading } from '@/core/components/course/activity/service'
import { isSameJson } from '@/core/util/records'
import { idsOf, isSameSubwiki, type SubwikiIds } from '../ids'
import type { WaitingPage } from '../sync/offline'
import type { MapPage } from '../pages'
import { chooseDefault, toEntries, toSections, type PickerSection } from '../subwiki-list'
import type { PageContents, Subwiki, WikiRecord } from '../wire'

/** What a screen asks for. Without a page it gets the first; without a subwiki, the default. */
export interface Wanted {
  subwiki?: SubwikiIds
  pageid?: number
  pagetitle?: string
}

export interface ShownWiki {
  sections: PickerSection[]
  /** Absent for a student without a group in a wiki of separate groups. */
  subwiki?: SubwikiIds
  pages: MapPage[]
  page?: PageContents | WaitingPage
  canEdit: boolean
}

export async function readWiki(
  qx: Services,
  wiki: WikiRecord,
  wanted: Wanted,
  { cache }: Reading,
): Promise<ShownWiki> {
  const { $qxaModWiki: wikis, $qxLang: language } = qx
  const siteId = qx.$qxSite.getId() ?? ''
  const how = { cache, siteId }
  const subwikis = await wikis.getSubwikis(wiki.id, how)
  if (!subwikis.length) return { sections: [], pages: [], canEdit: false }
  const kept = wikis.getSubwikiList(wiki.id, siteId)
  // A subwiki gets its id with its first page, which somebody else may have written since. The names and rows are
  // then read again, but the selection stays.
  const known = isSameJson(kept?.subwikis, subwikis) ? kept?.sections : undefined
  const unnamed = toEntries(subwikis, { groups: [], names: new Map(), translate: (key) => key })
  const selected =
    wanted.subwiki ?? kept?.selected ?? chooseDefault(unnamed, qx.$qxSite.getUserId())
  if (!selected) return language.translateAndReject('qxa.mod_wiki.errornowikiavailable')
  const current =
    subwikis.find(({ id }) => id > 0 && id === selected.subwikiid) ??
    subwikis.find((each) => isSameSubwiki(idsOf(each), selected))
  if (!current) return Promise.reject()

  const subwiki = idsOf(current)
  const [sections, { pages, page }] = await Promise.all([
    known ?? readSections(qx, wiki, subwikis, siteId),
    readPages(qx, wiki, subwiki, wanted, how),
  ])
  if (!known) wikis.setSubwikiList(wiki.id, siteId, { selected, ...kept, subwikis, sections })
  const mayEdit = page ? page.caneditpage : current.canedit
  const canEdit = !!mayEdit && wikis.isPluginEnabledForEditing()
  return { sections, subwiki, pages, page, canEdit }
}

/** The groups and users whose subwikis the picker offers. */
async function readSections(
  qx: Services,
  { course, coursemodule }: WikiRecord,
  subwikis: Subwiki[],
  siteId: string,
): Promise<PickerSection[]> {
  const translate = (key: string) => qx.$qxLang.instant(key)
  const owners = subwikis.flatMap(({ userid }) => userid || [])
  const [{ groups }, known] = await Promise.all([
    qx.$qxGroups.getGroupChoice(coursemodule, false, siteId),
    qx.$qxUser.getSummaries(owners, course, siteId),
  ])
  // The site lists no users who have left the course, but they can be read one by one.
  const readName = async (userid: number) =>
    [userid, known.get(userid) ?? (await qx.$qxUser.getPerson(userid, undefined, siteId))] as const
  const people = await Promise.all(owners.map(readName))
  const names = new Map(people.map(([userid, { fullname }]) => [userid, fullname]))
  return toSections(toEntries(subwikis, { groups, names, translate }), translate)
}

async function readPages(
  qx: Services,
  wiki: WikiRecord,
  subwiki: SubwikiIds,
  { pageid, pagetitle }: Wanted,
  how: Reading & { siteId: string },
) {
  const { $qxaModWiki: wikis, $qxaModWikiOffline: offline } = qx
  const read = (id?: number) => (id ? wikis.getPageContents(id, how) : undefined)
  const [listed, waiting, named] = await Promise.all([
    wikis.getSubwikiPages(subwiki, how),
    offline.getSubwikiNewPages(subwiki, how.siteId),
    read(pageid),
  ])

  function findPage() {
    if (named) return named
    if (pagetitle) {
      // A page that was waiting may have been sent, and is then listed by the site.
      const isWanted = ({ title }: MapPage) => title === pagetitle
      return waiting.find(isWanted) ?? read(listed.find(isWanted)?.id)
    }
    const first =
      read(listed.find(({ firstpage }) => firstpage)?.id) ??
      waiting.find(({ title }) => title === wiki.firstpagetitle)
    return first ?? (listed.length ? Promise.reject() : undefined)
  }

  return { pages: [...listed, ...waiting], page: await findPage() }
}
