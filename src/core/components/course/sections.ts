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

/** The ids of the sections and modules that a restriction keeps the user out of. */
export function listClosedParts(sections: CourseSection[] = []): number[] {
  const parts = [...sections, ...getSectionsModules(sections)]
  return parts.filter(({ uservisible }) => uservisible === false).map(({ id }) => id)
}

export function isOnCoursePage(module: CourseModule): boolean {
  return module.visibleoncoursepage !== 0
}

/** Hidden from students, or closed to this user. */
export function isDimmed({ visible, uservisible }: CourseModule | CourseSection): boolean {
  return visible === 0 || uservisible === false
}
