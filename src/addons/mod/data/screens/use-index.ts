import { ref, shallowRef } from 'vue'
import { ignore } from '@/kernel/log'
import { useServices } from '@/kernel/vue'
import type { Reading } from '@/core/components/course/activity/service'
import { useActivity } from '@/core/components/course/activity/use-activity'
import { siteTime } from '@/core/sites/time'
import { closedBy } from '../availability'
import { editState, entryState, type DataParams } from '../constants'
import type { Search } from '../data'
import type { Inputs } from '../fields/types'
import { getSearchDataFromForm } from '../form'
import { readFields, readGroups, readPage, type Query } from './read'
import { renderList } from '../templates/render'
import { sortKeys, type DatabaseRecord } from '../wire'

/** What the search dialog holds. */
export interface SearchForm extends Pick<Query, 'sort' | 'order'> {
  tab: 'simple' | 'advanced'
  text: string
  inputs: Inputs
}

const newestFirst = { sort: sortKeys.timeadded, order: 'DESC' } as const
const blankSearch: SearchForm = { ...newestFirst, tab: 'simple', text: '', inputs: {} }

/** The state of the index screen: one page of a group's entries, or of a search in them. */
export function useIndex({ module, courseid, group: firstGroup = 0 }: DataParams) {
  const qx = useServices()
  const { $qxaModData: databases } = qx
  const group = ref(firstGroup)
  const searchForm = shallowRef(blankSearch)
  let query: Query = { ...newestFirst, groupid: firstGroup, page: 0 }

  const open = (state: string, entryid?: number) =>
    qx.$qxNavigation.go(state, {
      module,
      moduleid: module.id,
      courseid,
      group: group.value,
      entryid,
    })
  const gotoEntry = (entryId: number) => open(entryState, entryId)
  const gotoEditor = (entryId?: number) => open(editState, entryId)

  const activity = useActivity({
    module,
    courseId: courseid,
    find(how) {
      // Reads the groups in parallel with the database's own record, so that `read` finds them in the cache.
      void qx.$qxGroups.getGroupChoice(module.id)
      return databases.getDatabase(courseid, module.id, how)
    },
    read,
    turningPoints: ({ timeavailablefrom, timeavailableto }) => [timeavailablefrom, timeavailableto],
    invalidate: () => qx.$qxComments.invalidateCommentsByInstance('module', module.id),
    sync: { service: qx.$qxaModDataSync, item: ({ id }) => ({ instance: id }) },
    logView: ({ id }) => databases.logView(id),
    failure: 'qx.course.errorgetmodule',
  })

  async function read(database: DatabaseRecord, how: Reading) {
    const asked = query
    // Not early for a closed database: the site refuses its fields, so cached ones would stand in, and the
    // screen would say that it is out of date.
    const { opens, closed } = closedBy(database, siteTime(qx))
    const readingFields = opens || closed ? undefined : readFields(qx, database.id, how)
    readingFields?.catch(ignore('read the fields'))
    const general = await databases.getDatabaseAccessInformation(database.id, undefined, how)
    if (!general.timeavailable) return { database, access: general, list: undefined }
    const [{ groupInfo, groupid }, fields] = await Promise.all([
      readGroups(qx, database, general, asked.groupid),
      readingFields ?? readFields(qx, database.id, how),
    ])
    const [access, { entries, page, hasNextPage }] = await Promise.all([
      databases.getDatabaseAccessInformation(database.id, groupid, how),
      readPage(qx, database, fields, { ...asked, groupid }, how),
    ])
    if (query === asked) {
      query = { ...asked, groupid, page }
      group.value = groupid
    }
    prepareEntryLinks(database)
    const view = { courseId: courseid, database, access, fields, gotoEntry, gotoEditor }
    const isSearch = !!asked.search
    const list = {
      ...{ groupInfo, fields, page, hasNextPage, isSearch },
      rendered: entries.length ? renderList(qx, view, entries) : undefined,
      canAdd: access.canaddentry && fields.length > 0,
      canSearch: fields.length > 0 && (entries.length > 0 || isSearch),
    }
    return { database, access: general, list }
  }

  /** Looks the module up in advance, so that links to entries find it in the cache when offline. */
  function prepareEntryLinks({ id, listtemplate }: DatabaseRecord) {
    if (!/##moreurl##/i.test(listtemplate ?? '')) return
    qx.$qxCourse.getModuleBasicInfoByInstance(id, 'data').catch(ignore('look the module up'))
  }

  /** Loads with a changed query. After a failure the old query holds, as its entries stay on screen. */
  async function change(changes: Partial<Query>, load = activity.reload): Promise<boolean> {
    const before = query
    const asked = (query = { ...query, ...changes })
    const isLoaded = await load()
    if (!isLoaded && query === asked) query = before
    return isLoaded
  }

  function search(form: SearchForm) {
    searchForm.value = form
    return change({ sort: form.sort, order: form.order, search: toSearch(form), page: 0 })
  }

  function toSearch({ tab, text, inputs }: SearchForm): Search | undefined {
    if (tab === 'simple') return text ? { search: text } : undefined
    const advsearch = getSearchDataFromForm(qx, inputs, activity.data?.list?.fields ?? [])
    return advsearch.length ? { advsearch } : undefined
  }

  return {
    activity,
    group,
    searchForm,
    search,
    resetSearch: () => search(blankSearch),
    showPage: (page: number) => change({ page }),
    chooseGroup: (groupid: number) => change({ groupid }, activity.load),
    addEntry: () => gotoEditor(),
  }
}
