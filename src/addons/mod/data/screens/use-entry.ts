import { computed, ref, shallowReactive } from 'vue'
import { ignore } from '@/kernel/log'
import { useView } from '@/kernel/navigation/view'
import { useServices } from '@/kernel/vue'
import { useEvent } from '@/core/ui/events'
import { findNeighbours } from '@/core/ui/navigation/toc'
import { useScreenData } from '@/core/ui/page/screen-data'
import { allPromises } from '@/core/util/promises'
import {
  editState,
  qxaModDataEventAutomSynced,
  qxaModDataEventEntryChanged,
  type DataParams,
} from '../constants'
import { readEntry } from '../entries'
import { readFields, readGroups } from './read'
import { renderEntry } from '../templates/render'

/** Which entry to show: by its id, or by its position in the group, from 1. */
interface Wanted {
  groupid: number
  entryid?: number
  page?: number
}

/** The state of the entry screen, which shows one entry after another in place. */
export function useEntry() {
  const qx = useServices()
  const { $qxaModData: databases, $qxNavigation: navigation } = qx
  const view = useView<DataParams>()
  const { module, courseid, entryid, page, group: groupid = 0 } = view.params
  const group = ref(groupid)
  /** The ids of each group's entries. Only the arrows wait for them, since a long list takes many reads. */
  const lists = shallowReactive(new Map<number, number[]>())
  let wanted: Wanted = { groupid, entryid, page }
  /** The entry on screen, which stays there when another one cannot be loaded. */
  let shown = wanted
  let isDeleted = false

  const invalidate = () =>
    allPromises([
      databases.invalidateContent(module.id, courseid),
      qx.$qxGroups.invalidateActivityGroupInfo(module.id),
      qx.$qxComments.invalidateCommentsByInstance('module', module.id),
    ])
  const readAnew = () => invalidate().catch(ignore('invalidate the entry')).then(read)
  const screen = useScreenData(() => read().catch(readAnew), {
    invalidate,
    failure: 'qx.course.errorgetmodule',
    shows: [databases.component],
  })

  async function read() {
    const asked = wanted
    const found = await databases.getDatabase(courseid, module.id)
    // Starts these reads early. Those below run one after the other, and join the requests under way.
    void qx.$qxGroups.getGroupChoice(found.coursemodule)
    if (asked.entryid && asked.entryid > 0) {
      databases.getEntry(found.id, asked.entryid).catch(ignore('read the entry early'))
    }
    const access = await databases.getDatabaseAccessInformation(found.id)
    const [{ groupInfo, groupid }, fields] = await Promise.all([
      readGroups(qx, found, access, asked.groupid),
      readFields(qx, found.id),
    ])
    const readList = async () => {
      const ids = (await databases.fetchAllEntries(found.id, groupid)).map(({ id }) => id)
      lists.set(groupid, ids)
      return ids
    }
    const listing = readList()
    listing.catch(readList).catch(ignore('list the entries'))
    const id = (asked.page ? (await listing)[asked.page - 1] : asked.entryid) ?? 0
    if (!id) return qx.$qxLang.translateAndReject('qxa.mod_data.norecords')
    const { entry, hasWaiting } = await readEntry(qx, found, fields, id)
    if (wanted === asked) {
      wanted = shown = { groupid, entryid: id }
      group.value = groupid
    }
    const entryView = { courseId: courseid, database: found, access, fields, gotoEntry, gotoEditor }
    const rendered = renderEntry(qx, entryView, entry)
    return { database: found, groupInfo, groupid, entry, hasWaiting, rendered }
  }

  async function show(next: Wanted): Promise<boolean> {
    wanted = next
    const isLoaded = await screen.reload()
    if (!isLoaded && wanted === next) wanted = shown
    return isLoaded
  }

  function gotoEntry(id: number): Promise<boolean> {
    return show({ groupid: group.value, entryid: id })
  }

  function gotoEditor(id: number): Promise<boolean> {
    return navigation.go(editState, { ...view.params, entryid: id, group: group.value })
  }

  /** Follows a change that was made to the entry, which may have a new id since. */
  function follow(siteId: string, dataId: number, ids: (number | undefined)[], deleted?: boolean) {
    const isOwn = siteId === qx.$qxSite.getId() && dataId === module.instance
    if (!isOwn || !wanted.entryid || !ids.includes(wanted.entryid)) return
    isDeleted = !!deleted
    if (isDeleted) return leaveIfDeleted()
    wanted = shown = { ...wanted, entryid: ids[0] }
    void screen.loadWith(readAnew)
  }

  /** Leaves a deleted entry, but not while another screen covers it: going back would close that screen. */
  function leaveIfDeleted() {
    if (isDeleted && navigation.current === view.visit) void navigation.back()
  }

  view.onEntered(leaveIfDeleted)
  useEvent(qxaModDataEventEntryChanged, ({ siteId, dataId, entryId, offlineEntryId, deleted }) =>
    follow(siteId, dataId, [entryId, offlineEntryId], deleted),
  )
  useEvent(qxaModDataEventAutomSynced, ({ siteid, dataid, entryid, offlineentryid, deleted }) =>
    follow(siteid, dataid, [entryid, offlineentryid], deleted),
  )

  const chooseGroup = (id: number) => show({ groupid: id, page: 1 })
  const neighbours = computed(() => {
    const { groupid = 0, entry } = screen.data.value ?? {}
    return findNeighbours(lists.get(groupid) ?? [], entry?.id)
  })
  return { ...screen, module, group, neighbours, gotoEntry, chooseGroup }
}
