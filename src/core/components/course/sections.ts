import { listIds } from '@/core/util/records'
import type { CourseModule, CourseSection } from './types'

/** The id of the pseudo-section that stands for all sections of a course. */
export const qxCoreCourseAllSectionsId = -1

export function isAllSections({ id }: CourseSection): boolean {
  return id === qxCoreCourseAllSectionsId
}

/** A record without any `summary`, such as the pseudo-section, counts as having one. */
export function sectionHasContent(section: CourseSection): boolean {
  if (section.hiddenbynumsections) return false
  return !!section.availabilityinfo || section.summary !== '' || !!section.modules?.length
}

export function getSectionsModules(sections: CourseSection[] = []): CourseModule[] {
  return sections.flatMap(({ modules }) => modules ?? [])
}

/** The sections and modules that a restriction keeps the user out of. */
function listClosedParts(sections: CourseSection[] = []) {
  const parts = [...sections, ...getSectionsModules(sections)]
  return parts.filter(({ uservisible }) => uservisible === false)
}

/** The ids of the closed parts, as text. */
export function idsOfClosedParts(sections?: CourseSection[]): string {
  return listIds(listClosedParts(sections))
}

/**
 * Whether something may open at a date. The site gives the condition only in words, so a number of four
 * digits counts as the year of a date.
 */
export function opensByTime(sections?: CourseSection[]): boolean {
  return listClosedParts(sections).some(({ availabilityinfo = '' }) =>
    /(?<!\p{Nd})\p{Nd}{4}(?!\p{Nd})/u.test(availabilityinfo.replace(/<[^>]*>|&#?\w+;/g, ' ')),
  )
}

export function isOnCoursePage(module: CourseModule): boolean {
  return module.visibleoncoursepage !== 0
}

/** Whether an item is hidden from students, or closed to this user. */
export function isDimmed({ visible, uservisible }: CourseModule | CourseSection): boolean {
  return visible === 0 || uservisible === false
}
