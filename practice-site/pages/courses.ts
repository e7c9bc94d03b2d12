/*
 * Builds the front page, a user's own course list and the page of a single course. The lists share
 * `cards`, while the front page and the course page share `sectionsOf`, which goes down from
 * sections to modules to rows. Hidden sections and modules are dropped on the way, whoever is
 * looking.
 */
import { browserUser } from '../accounts.ts'
import { areaOf, introArea } from '../areas.ts'
import { html, raw, type Markup } from '../html.ts'
import { checkMayEnter, findCourse, isMember, siteHomeId } from '../records.ts'
import type { Handler } from '../http/route.ts'
import type { PracticeSite } from '../site.ts'
import type { Course, CourseModule, Section } from '../state.ts'
import { forUser } from './forms.ts'
import { page } from './layout.ts'
import { storedText } from './texts.ts'

export const frontPage: Handler = (site, { cookies }) => {
  // The first course in the state serves as the site's home, so the order of that array matters.
  // Its sections are shown without an access check, also to visitors who are not signed in.
  const [home, ...others] = site.state.courses
  return page(site, {
    title: site.state.settings.sitename,
    user: browserUser(site, cookies),
    content: html`
      ${sectionsOf(site, home)}${cards(site, others)}
    `,
  })
}

export const myCourses = forUser((site, _request, user) => {
  // The home course is left out even for its members, because it has the front page to itself.
  const mine = site.state.courses.filter(
    (course) => course.id !== siteHomeId && isMember(course, user.id),
  )
  return page(site, { title: 'My courses', user, content: cards(site, mine) })
})

function cards(site: PracticeSite, courses: Course[]): Markup {
  const all = courses.map(
    ({ id, fullname, summary }) => html`
      <div class="card">
        <h2><a href="${site.url}/course/view.php?id=${id}">${fullname}</a></h2>
        ${storedText(site, summary)}
      </div>
    `,
  )
  return html`
    ${all}
  `
}

export const course = forUser((site, { query }, user) => {
  const shown = findCourse(site.state, Number(query.id))
  // The cards on the front page link to every other course, so this check is what decides who gets
  // in.
  checkMayEnter(shown, user)
  return page(site, { title: shown.fullname, user, content: sectionsOf(site, shown) })
})

function sectionsOf(site: PracticeSite, course: Course): Markup {
  const visible = course.sections.filter(({ isHidden }) => !isHidden)
  return html`
    ${visible.map((section) => sectionOf(site, course, section))}
  `
}

function sectionOf(site: PracticeSite, course: Course, section: Section): Markup {
  const { id, name, summary, availabilityinfo } = section
  // Modules are kept in one list for the whole site and point to their section by id.
  const modules = site.state.modules.filter((module) => module.section === id && !module.isHidden)
  return html`
    <section>
      <h2>${name}</h2>
      ${storedText(site, summary, areaOf('course', course.id, `course/section/${id}`))}
      ${
        !!availabilityinfo &&
        html`
          <p class="notice">${raw(availabilityinfo)}</p>
        `
      }
      <ul class="activities">
        ${modules.map((module) => row(site, module))}
      </ul>
    </section>
  `
}

function row(site: PracticeSite, module: CourseModule): Markup {
  const { id, modname, name, intro } = module
  // A label has no page of its own to link to: its intro is the content, shown in place.
  if (modname === 'label') {
    return html`
      <li><div>${storedText(site, intro, introArea(module))}</div></li>
    `
  }
  return html`
    <li>
      <img src="${site.url}/theme/image.php/kelvra/${modname}/1/icon" alt="" />
      <a href="${site.url}/mod/${modname}/view.php?id=${id}">${name}</a>
    </li>
  `
}
