/*
 * Serves the learning plan and course competency pages and confirms the matching "viewed" calls.
 * Plan requests go through one function that finds the plan and checks the caller, while requests
 * for a course's competencies go through another that checks entry to the course. Ratings,
 * summaries and proficiency figures come from the shared competency rules and are only combined
 * here, per plan or per course.
 */
import {
  describeCompetency,
  findCompetency,
  proficiencyIn,
  ratingOf,
  summaryOf,
} from '../rules/competencies.ts'
import type { CourseCompetency, LearningPlan } from '../content/competencies.ts'
import { int } from '../parameters.ts'
import { checkMayEnter, checkMaySeeProgress, findCourse, isMember, isTeacher } from '../records.ts'
import { need, Refusal } from '../refusal.ts'
import type { Course, SiteState } from '../state.ts'
import { define, type Call, type Functions } from './define.ts'

const inPlan = { planid: int, competencyid: int }
const inCourse = { courseid: int, competencyid: int, userid: int }

/** Plans are visible to their owner and to the owner's teachers. */
function checkMaySeePlans({ state, user }: Call, userid: number) {
  // One course is enough in which the caller teaches and the owner is a member; a teacher of some
  // other course does not qualify.
  const teaches = (course: Course) => isTeacher(course, user.id) && isMember(course, userid)
  if (userid !== user.id && !state.courses.some(teaches)) {
    throw new Refusal('nopermissions', 'You may not see the learning plans of this user.')
  }
}

/**
 * Finding and checking are tied together, so a function that gets its plan from here needs no
 * access check of its own.
 */
function openPlan(call: Call, planid: number): LearningPlan {
  const found = call.state.learningPlans.find(({ id }) => id === planid)
  const plan = need(found, `plan ${planid}`)
  // The check needs the owner, who is known only once the plan is found.
  checkMaySeePlans(call, plan.userid)
  return plan
}

/**
 * The template is left out altogether, not sent as null, when the plan was made without one.
 */
function describePlan({ id, name, userid, status, duedate, template }: LearningPlan) {
  return {
    id,
    name,
    userid,
    status,
    duedate,
    ...(template && { template: { shortname: template } }),
  }
}

function ratingInPlan(state: SiteState, plan: LearningPlan, competencyid: number) {
  // Status 1 marks a competency that awaits review in this plan. It is spread in last, so it wins
  // over a status that the rating might carry.
  const status = plan.awaitingReview?.includes(competencyid) ? 1 : 0
  return { ...ratingOf(state, { userid: plan.userid, competencyid }), status }
}

function taughtIn({ state, user }: Call, courseid: number): CourseCompetency[] {
  // Callers rely on this check of entry; filtering the links directly would bypass it.
  checkMayEnter(findCourse(state, courseid), user)
  return state.courseCompetencies.filter((link) => link.courseid === courseid)
}

function activitiesOf({ site, state }: Call, { cmids }: CourseCompetency) {
  // The result follows the order of the site's modules, not that of cmids. Hidden activities are
  // left out for teachers as well.
  return state.modules
    .filter(({ id, isHidden }) => cmids.includes(id) && !isHidden)
    .map(({ id, name, modname }) => ({
      name,
      url: `${site.url}/mod/${modname}/view.php?id=${id}`,
      iconurl: `${site.url}/theme/image.php/kelvra/${modname}/1/icon`,
    }))
}

/** The two competencies in which the fewest members of the course are proficient. */
function leastProficient(state: SiteState, { members }: Course, links: CourseCompetency[]) {
  // Counts the members whose rating in the link's competency is proficient; the link supplies the
  // competency id and each member the user id.
  const count = (link: CourseCompetency) =>
    members.filter(({ userid }) => ratingOf(state, { ...link, userid }).proficiency).length
  // With counts of 4, 1 and 3 the links with 1 and 3 are returned, in that order. Ties keep the
  // order of the links, and a course with one link returns just that one.
  return links
    .toSorted((a, b) => count(a) - count(b))
    .slice(0, 2)
    .map(({ competencyid }) => findCompetency(state, competencyid))
}

/** A view of a completed plan has a function of its own, and neither takes the other's plans. */
const definePlanView = (isForCompleted: boolean) =>
  define({ ...inPlan, userid: int }, (call, { planid, userid }) => {
    const plan = openPlan(call, planid)
    // The user has to be the plan's owner, and the plan's state has to fit the function: status 2,
    // completed, is accepted by the one view and refused by the other.
    if (plan.userid !== userid || (plan.status === 2) !== isForCompleted) {
      throw new Refusal('invalidparameter', 'This view does not belong to the plan.', 400)
    }
    return true
  })

export const competencyFunctions: Functions = {
  tool_lp_data_for_plans_page: define({ userid: int }, (call, { userid }) => {
    // Needed here because the list is filtered directly, without openPlan. A user without plans
    // gets an empty list.
    checkMaySeePlans(call, userid)
    const plans = call.state.learningPlans.filter((plan) => plan.userid === userid)
    return { userid, plans: plans.map(describePlan) }
  }),

  tool_lp_data_for_plan_page: define({ planid: int }, (call, { planid }) => {
    const plan = openPlan(call, planid)
    const competencies = plan.competencies.map((id) => ({
      competency: findCompetency(call.state, id),
      usercompetency: ratingInPlan(call.state, plan, id),
    }))
    // The overall figures are computed from the same ratings that the page lists, so the two
    // cannot disagree.
    const proficiency = proficiencyIn(competencies.map(({ usercompetency }) => usercompetency))
    return { plan: describePlan(plan), competencies, ...proficiency }
  }),

  tool_lp_data_for_user_competency_summary_in_plan: define(inPlan, (call, asked) => {
    const plan = openPlan(call, asked.planid)
    // The competency has to be part of the plan; one that merely exists on the site is not enough.
    const found = plan.competencies.find((id) => id === asked.competencyid)
    const competencyid = need(found, 'competency of the plan')
    const usercompetencysummary = {
      ...summaryOf(call.site, { userid: plan.userid, competencyid }),
      usercompetency: ratingInPlan(call.state, plan, competencyid),
    }
    return { usercompetencysummary, plan: describePlan(plan) }
  }),

  tool_lp_data_for_user_competency_summary_in_course: define(inCourse, (call, subject) => {
    const { courseid, competencyid, userid } = subject
    // Two separate questions: whether the caller may see this user's progress, and then, within
    // taughtIn, whether the caller may enter the course.
    checkMaySeeProgress(findCourse(call.state, courseid), call.user, userid)
    const link = taughtIn(call, courseid).find((link) => link.competencyid === competencyid)
    // A competency that is not linked to the course has no link to read activities from, so need
    // handles it first.
    const coursemodules = activitiesOf(call, need(link, 'competency of the course'))
    const usercompetencysummary = {
      ...summaryOf(call.site, subject),
      usercompetencycourse: ratingOf(call.state, subject),
    }
    return { usercompetencysummary, coursemodules }
  }),

  tool_lp_data_for_user_competency_summary: define(
    { competencyid: int, userid: int },
    (call, subject) => {
      // No plan is involved, but the summary shows one user's rating, so the rule for plans is
      // applied to that user.
      checkMaySeePlans(call, subject.userid)
      return summaryOf(call.site, subject)
    },
  ),

  tool_lp_data_for_course_competencies_page: define({ courseid: int }, (call, { courseid }) => {
    const { state, user } = call
    const course = findCourse(state, courseid)
    const links = taughtIn(call, courseid)
    const canManage = isTeacher(course, user.id)
    // These are the caller's own ratings, in the order of the links; the competencies below pick
    // theirs by index, so neither list may be filtered or sorted on its own.
    const ratings = links.map((link) => ratingOf(state, { ...link, userid: user.id }))
    // Who is weakest is worked out for teachers alone. They in turn get no rating of their own
    // with each competency.
    const weakest = canManage ? leastProficient(state, course, links) : []
    return {
      courseid,
      canmanagecoursecompetencies: canManage,
      settings: { pushratingstouserplans: true },
      statistics: {
        ...proficiencyIn(ratings),
        leastproficient: weakest,
        leastproficientcount: weakest.length,
      },
      competencies: links.map((link, index) => ({
        ...describeCompetency(state, link.competencyid),
        coursemodules: activitiesOf(call, link),
        usercompetencycourse: canManage ? undefined : ratings[index],
      })),
    }
  }),

  core_competency_list_course_competencies: define({ id: int }, (call, { id }) =>
    taughtIn(call, id).map((link) => ({
      competency: findCompetency(call.state, link.competencyid),
      coursecompetency: { courseid: id, competencyid: link.competencyid },
    })),
  ),

  core_competency_competency_viewed: define(
    { id: int },
    ({ state }, { id }) => !!findCompetency(state, id),
  ),

  core_competency_user_competency_viewed_in_plan: definePlanView(false),

  core_competency_user_competency_plan_viewed: definePlanView(true),

  core_competency_user_competency_viewed_in_course: define(inCourse, ({ state, user }, asked) => {
    // Viewing leaves no trace in the state; the call just confirms that the caller may see this
    // user's progress.
    checkMaySeeProgress(findCourse(state, asked.courseid), user, asked.userid)
    return true
  }),
}
