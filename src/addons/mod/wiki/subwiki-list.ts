import { idsOf, type SubwikiIds } from './ids'
import type { Subwiki } from './wire'

/** One row of the subwiki picker. */
export interface SubwikiEntry extends SubwikiIds {
  name: string
  groupLabel: string
  canedit?: boolean
}

export interface PickerSection {
  /** Empty for no heading. */
  label: string
  subwikis: SubwikiEntry[]
}

export interface SubwikiList {
  /** The site's answer that the list was built from. */
  subwikis: Subwiki[]
  sections: PickerSection[]
  /** The subwiki for a screen whose parameters name none. */
  selected?: SubwikiIds
}

export interface ListContext {
  /** The groups that the user may see in the activity. */
  groups: { id: number; name: string }[]
  /** The full names of the subwikis' users, by id. */
  names: Map<number, string>
  translate(key: string): string
}

/** Sorted by group, with the subwiki of all participants first. */
export function toEntries(subwikis: Subwiki[], context: ListContext): SubwikiEntry[] {
  const { groups, names, translate } = context
  const labelOf = (groupId: number) =>
    groupId && groups.length
      ? (groups.find(({ id }) => id === groupId)?.name ?? '')
      : translate('qxa.mod_wiki.notingroup')

  const entries = subwikis.map((subwiki): SubwikiEntry => {
    const entry = { ...idsOf(subwiki), canedit: subwiki.canedit }
    if (isForAll(entry)) {
      return { ...entry, name: translate('qx.core.allparticipants'), groupLabel: '' }
    }
    const groupLabel = labelOf(entry.groupid)
    return { ...entry, groupLabel, name: names.get(entry.userid) ?? groupLabel }
  })
  return [
    ...entries.filter(isForAll).slice(0, 1),
    ...entries.filter((entry) => !isForAll(entry)).sort((a, b) => a.groupid - b.groupid),
  ]
}

/** The user's own subwiki, an existing one first; else one that they may edit; else the first. */
export function chooseDefault(entries: SubwikiEntry[], userId?: number): SubwikiEntry | undefined {
  const editable = entries.filter(({ canedit }) => canedit)
  const own = editable.filter(({ subwikiid, userid, groupid }) =>
    userid ? userid === userId : groupid || subwikiid,
  )
  return own.find(({ subwikiid }) => subwikiid) ?? own[0] ?? editable[0] ?? entries[0]
}

export function toSections(
  entries: SubwikiEntry[],
  translate: ListContext['translate'],
): PickerSection[] {
  if (entries.some(({ userid, groupid }) => userid && groupid)) {
    const byGroup = Map.groupBy(entries, ({ groupid }) => groupid)
    return [...byGroup.values()].map((subwikis) => ({ label: subwikis[0].groupLabel, subwikis }))
  }
  if (!entries.some(({ groupid }) => groupid)) return [{ label: '', subwikis: entries }]
  const section = (label: string, belongs: (entry: SubwikiEntry) => unknown) => ({
    label,
    subwikis: entries.filter(belongs),
  })
  return [
    section('', ({ canedit }) => canedit === undefined),
    section(translate('qx.core.mygroups'), ({ canedit }) => canedit),
    section(translate('qx.core.othergroups'), ({ canedit }) => canedit !== undefined && !canedit),
  ].filter(({ subwikis }) => subwikis.length)
}

function isForAll({ userid, groupid }: SubwikiIds): boolean {
  return !userid && !groupid
}
