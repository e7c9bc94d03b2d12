/*
 * Supplies tests of the database activity with record ids, a locator for text fields, the
 * arguments that a form needs, and ways to read or change the practice site's state. The ids are
 * written out and not looked up, so they hold only while the practice site's data keeps them.
 */
import { page } from 'vitest/browser'
import type { Services } from '@/kernel/services'
import { practiceSite } from '@/testing/practice-site'
import type { EditValue } from './fields/types'
import { readFields } from './screens/read'

export const modules = { species: 132, places: 271 }
/** Fields and entries of the species. The tadpole is the student's, and not approved yet. */
export const fieldIds = { species: 101, count: 103, place: 108, photo: 109, notes: 110 }
export const [frog, tadpole] = [26, 27]

export const field = (name: string) => page.getByRole('textbox', { name, exact: true })

export function targetOf(qx: Services, entryid: number) {
  return { dataid: 1, entryid, courseid: 2, siteId: qx.$qxSite.getId() ?? '' }
}

export async function formWith(qx: Services, species: string, ...more: EditValue[]) {
  const values = [{ fieldid: fieldIds.species, value: species }, ...more]
  return { fields: await readFields(qx, 1), values }
}

export async function entriesOnSite(species: string) {
  const { dataEntries } = await practiceSite.state()
  return dataEntries.filter(({ contents }) => contents[fieldIds.species]?.content === species)
}

/**
 * Every member of the course becomes a teacher, whoever is signed in. The members are read at
 * index 1 but written back under the key 2.
 */
export async function becomeTeacher() {
  const { courses } = await practiceSite.state()
  const members = courses[1].members.map((member) => ({ ...member, role: 'teacher' as const }))
  await practiceSite.change({ courses: { 2: { members } } })
}
