/*
 * Shows one activity to a signed-in user who may enter its course. The `id` in the query leads to
 * the module, the module to its course, and only after the access check are the module's files
 * collected. The body is then either a stored HTML page or a list of links to the files.
 */
import { areaOf, introArea } from '../areas.ts'
import { filesIn } from '../files/files.ts'
import { html } from '../html.ts'
import { checkMayEnter, findCourse, findModule } from '../records.ts'
import { forUser } from './forms.ts'
import { page } from './layout.ts'
import { browserUrl, storedPage, storedText } from './texts.ts'

/** `/mod/…/view.php`: a generic page for any activity. */
export const activity = forUser((site, { query }, user) => {
  const module = findModule(site.state, Number(query.id))
  const { id, modname, name, intro, externalurl } = module
  const course = findCourse(site.state, module.course)
  checkMayEnter(course, user)
  const files = filesIn(site.state, areaOf('module', id, `mod_${modname}`))
  // Only a `page` module has a main file. If it is missing, has no text in its source or is empty,
  // `text` is empty and the file list appears instead.
  const main = files.find((file) => modname === 'page' && file.name === 'index.html')
  const text = main && 'text' in main.source ? main.source.text : ''
  return page(site, {
    title: name,
    user,
    content: html`
      <p><a href="${site.url}/course/view.php?id=${course.id}">${course.fullname}</a></p>
      <section>
        ${storedText(site, intro, introArea(module))}
        ${
          !!externalurl &&
          html`
            <p><a href="${externalurl}">${externalurl}</a></p>
          `
        }
        ${text ? storedPage(site, text, files) : fileList()}
      </section>
    `,
  })

  // Hoisted, so the template above can call it although it stands after the return.
  function fileList() {
    const links = files.map(
      (file) => html`
        <li><a href="${browserUrl(site, file)}">${file.path}${file.name}</a></li>
      `,
    )
    return html`
      <ul>
        ${links}
      </ul>
    `
  }
})
