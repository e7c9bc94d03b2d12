import type { Subwiki, WithRawIds } from './wire'

/** Names a subwiki, whether the site has created it or not. 0 stands for none. */
export interface SubwikiIds {
  subwikiid: number
  wikiid: number
  userid: number
  groupid: number
}

export type RawIds = Partial<Record<keyof SubwikiIds, number | string>>

function toWholeNumber(value?: number | string): number {
  return parseInt(String(value), 10) || 0
}

function toId(value?: number | string): number {
  return Math.max(toWholeNumber(value), 0)
}

export function toSubwiki(sent: WithRawIds<Subwiki>): Subwiki {
  const { id, wikiid, groupid, userid } = sent
  return {
    ...sent,
    id: toWholeNumber(id),
    wikiid: toWholeNumber(wikiid),
    groupid: toWholeNumber(groupid),
    userid: toWholeNumber(userid),
  }
}

/** The four ids of any record, each a number above 0 or else 0. */
export function toIds({ subwikiid, wikiid, userid, groupid }: RawIds): SubwikiIds {
  return {
    subwikiid: toId(subwikiid),
    wikiid: toId(wikiid),
    userid: toId(userid),
    groupid: toId(groupid),
  }
}

export function idsOf(subwiki: Subwiki): SubwikiIds {
  return toIds({ ...subwiki, subwikiid: subwiki.id })
}

/** The id under which a subwiki is synchronised and blocked; false when the ids name none. */
export function subwikiBlockId(ids: RawIds): number | string | false {
  const { subwikiid, wikiid, userid, groupid } = toIds(ids)
  return subwikiid || (wikiid > 0 && `${wikiid}:${userid}:${groupid}`)
}

/** Whether both name the same subwiki of one wiki: by id when both have one, otherwise by user and group. */
export function isSameSubwiki(a: SubwikiIds, b: SubwikiIds): boolean {
  if (a.subwikiid && b.subwikiid) return a.subwikiid === b.subwikiid
  return a.userid === b.userid && a.groupid === b.groupid
}
