import type { Services } from '@/kernel/services'
import type { Key, SentGrade } from './offline'

interface Graded extends Key {
  team?: number
  applytoall?: boolean
}

/** The key under which the journal has the grades of a participant or, for `applytoall`, of a whole team. */
export const sentKeyOf = ({ assignmentid, userid, team = 0, applytoall }: Graded) =>
  applytoall ? `team grade#${assignmentid}#${team}` : `grade#${assignmentid}#${userid}`

/**
 * The grades that this device has lately sent to a participant, alone or with the whole team. They are no
 * conflict for those that follow.
 */
export async function listSentGrades(
  { $qxaModAssignSync: sync }: Services,
  graded: Key & Pick<Graded, 'team'>,
  siteId?: string,
): Promise<SentGrade[]> {
  const journal = await sync.journal(siteId)
  const keys = [false, true].map((applytoall) => sentKeyOf({ ...graded, applytoall }))
  return (await Promise.all(keys.map((key) => journal.listSent<SentGrade>(key)))).flat()
}
