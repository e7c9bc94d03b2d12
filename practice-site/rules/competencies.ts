/*
 * Turns the competencies and evidence in the site's state into descriptions with names, pictures
 * and links filled in. A rating is derived from the evidence: ratingOf takes the newest grade, and
 * proficiencyIn counts over a list of such ratings. Lookups go through the find functions, so an
 * unknown id ends in a refusal.
 */
import {
  frameworkName,
  lowestProficientGrade,
  scale,
  type Competency,
  type Evidence,
} from '../content/competencies.ts'
import { pictureOf } from '../files/files.ts'
import { findById, findCourse, findUser, fullName } from '../records.ts'
import type { PracticeSite } from '../site.ts'
import type { SiteState } from '../state.ts'

/** One user's competency; in one course, or else across all of them. */
export interface Subject {
  userid: number
  competencyid: number
  courseid?: number
}

export function findCompetency({ competencies }: SiteState, id: number): Competency {
  return findById(competencies, id, 'competency')
}

function ancestorsOf(state: SiteState, { parentid }: Competency): Competency[] {
  if (!parentid) return []
  const parent = findCompetency(state, parentid)
  // Outermost ancestor first, direct parent last, the competency itself left out. The recursion
  // ends at a competency without a parent, so the chain of parents must not form a loop.
  return [...ancestorsOf(state, parent), parent]
}

export function describeCompetency(state: SiteState, competencyid: number) {
  const competency = findCompetency(state, competencyid)
  const related = (competency.related ?? []).map((id) => findCompetency(state, id))
  const ancestors = ancestorsOf(state, competency).map(({ id, shortname: name }) => ({ id, name }))
  return {
    competency,
    comppath: { framework: { name: frameworkName }, ancestors },
    hasrelatedcompetencies: related.length > 0,
    relatedcompetencies: related,
  }
}

/** Newest first. */
function evidenceOf({ evidence }: SiteState, { userid, competencyid, courseid }: Subject) {
  // The filters return a new array, so the sort leaves the order in the state alone.
  return evidence
    .filter((one) => one.userid === userid && one.competencyid === competencyid)
    .filter((one) => !courseid || one.courseid === courseid)
    .sort((a, b) => b.time - a.time)
}

/**
 * Grades count from 1, so grade 1 is the first entry of the scale; 0 or no grade gives a dash.
 */
const gradeName = (grade?: number) => (grade ? scale[grade - 1] : '-')

export function ratingOf(state: SiteState, subject: Subject) {
  // Relies on the newest evidence coming first. Evidence without a grade is passed over, so a
  // later note does not cancel an earlier grade.
  const grade = evidenceOf(state, subject).find((one) => one.grade)?.grade
  // Null means not rated yet, as opposed to false for a grade below the threshold.
  return { proficiency: grade ? grade >= lowestProficientGrade : null, gradename: gradeName(grade) }
}

export function proficiencyIn(ratings: { proficiency: boolean | null }[]) {
  const count = ratings.filter(({ proficiency }) => proficiency).length
  // Unrated entries count in the total but not as proficient: true, false and null give 1 of 3,
  // formatted as "33.3". An empty list gives 0 instead of dividing by zero.
  const percentage = ratings.length ? (count / ratings.length) * 100 : 0
  return {
    competencycount: ratings.length,
    proficientcompetencycount: count,
    proficientcompetencypercentage: percentage,
    proficientcompetencypercentageformatted: percentage.toFixed(1),
  }
}

function describePerson(site: PracticeSite, id: number) {
  const user = findUser(site.state, id)
  const picture = pictureOf(site, user)
  return {
    id,
    fullname: fullName(user),
    profileurl: `${site.url}/user/profile.php?id=${id}`,
    profileimageurl: picture,
    profileimageurlsmall: picture,
  }
}

function describeEvidence(
  site: PracticeSite,
  { teacherid, courseid, grade, note, time }: Evidence,
) {
  // A teacher's id marks a rating given by hand; without one the evidence is described as coming
  // from course completion and names no acting user.
  return {
    descidentifier: teacherid ? 'evidence_manualoverrideincourse' : 'evidence_coursecompleted',
    desca: findCourse(site.state, courseid).fullname,
    actionuser: teacherid ? describePerson(site, teacherid) : undefined,
    timemodified: time,
    gradename: gradeName(grade),
    note: note ?? null,
  }
}

/** A user's competency with its evidence, but without the rating. */
export function summaryOf(site: PracticeSite, subject: Subject) {
  return {
    user: describePerson(site, subject.userid),
    competency: describeCompetency(site.state, subject.competencyid),
    evidence: evidenceOf(site.state, subject).map((one) => describeEvidence(site, one)),
  }
}
