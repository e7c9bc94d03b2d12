import type { Services } from '@/kernel/services'
import { idsOf, isSameSubwiki, type SubwikiIds } from '../ids'
import type { WaitingPage } from '../sync/offline'
import type { MapPage } from '../pages'
import {
  chooseDefault,
  toEntries,
  toSections,
  type PickerSection,
  type SubwikiList,
} from '../subwiki-list'
import type { PageContents, Subwiki, WikiRecord } from '../wire'

/** What a screen asks for. Without a page it gets the first; without a subwiki, the default. */
export interface Wanted {
  subwiki?: SubwikiIds
  pageid?: number
  pagetitle?: string
}

export interface ShownWiki {
  sections: PickerSection[]
  subwiki: SubwikiIds
  pages: MapPage[]
  page?: PageContents | WaitingPage
  canEdit: boolean
}

export async function readWiki(qx: Services, wiki: WikiRecord, wanted: Wanted): Promise<ShownWiki> {
  const { $qxaModWiki: wikis, $qxLang: language } = qx
  const siteId = qx.$qxSite.getId() ?? ''
  const subwikis = await wikis.getSubwikis(wiki.id, { siteId })
  let list = wikis.getSubwikiList(wiki.id, siteId)
  if (!list) {
    list = await createSubwikiList(qx, wiki, subwikis, siteId)
    list.selected = wanted.subwiki ?? list.selected
    wikis.setSubwikiList(wiki.id, siteId, list)
  }
  const selected = wanted.subwiki ?? list.selected
  if (!subwikis.length || !selected) {
    return language.translateAndReject('qxa.mod_wiki.errornowikiavailable')
  }
  const current =
    subwikis.find(({ id }) => id > 0 && id === selected.subwikiid) ??
    subwikis.find((each) => isSameSubwiki(idsOf(each), selected))
  if (!current) return Promise.reject()

  const subwiki = idsOf(current)
  const { pages, page } = await readPages(qx, wiki, subwiki, wanted, siteId)
  const mayEdit = page ? page.caneditpage : current.canedit
  const canEdit = !!mayEdit && wikis.isPluginEnabledForEditing()
  return { sections: list.sections, subwiki, pages, page, canEdit }
}

async function createSubwikiList(
  qx: Services,
  { course, coursemodule }: WikiRecord,
  subwikis: Subwiki[],
  siteId: string,
): Promise<SubwikiList> {
  const userId = qx.$qxSite.getUserId()
  const translate = (key: string) => qx.$qxLang.instant(key)
  const owners = subwikis.flatMap(({ userid }) => userid || [])
  const [{ groups }, known] = await Promise.all([
    qx.$qxGroups.getGroupChoice(coursemodule, false, siteId),
    qx.$qxUser.getSummaries(owners, course, siteId),
  ])
  // Of those who have left the course, the site tells only one by one.
  const readName = async (userid: number) =>
    [userid, known.get(userid) ?? (await qx.$qxUser.getPerson(userid, undefined, siteId))] as const
  const people = await Promise.all(owners.map(readName))
  const names = new Map(people.map(([userid, { fullname }]) => [userid, fullname]))
  const entries = toEntries(subwikis, { groups, names, translate })
  return { sections: toSections(entries, translate), selected: chooseDefault(entries, userId) }
}

async function readPages(
  qx: Services,
  wiki: WikiRecord,
  subwiki: SubwikiIds,
  { pageid, pagetitle }: Wanted,
  siteId: string,
) {
  const { $qxaModWiki: wikis, $qxaModWikiOffline: offline } = qx
  const [listed, waiting] = await Promise.all([
    wikis.getSubwikiPages(subwiki, { siteId }),
    offline.getSubwikiNewPages(subwiki, siteId),
  ])
  const read = (id?: number) => (id ? wikis.getPageContents(id, { siteId }) : undefined)

  function findPage() {
    if (pageid) return read(pageid)
    if (pagetitle) {
      // The page may have been sent since the screen last showed it.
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
