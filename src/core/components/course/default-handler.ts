/*
 * Fills the course row of a module whose type has no enabled handler. The tap opens a screen
 * inside the application and hands it the whole module, while the extra button goes to the site's
 * page.
 */
import { openOutline } from 'ionicons/icons'
import type { Services } from '@/kernel/services'
import type { CourseModuleHandler } from './delegate'
import type { CourseModule, RowInitialiser } from './types'
import { openSitePage } from './use-site-page'

/** The row of a module that the application cannot show: it leads to an explanation. */
export class CourseContentHandler implements CourseModuleHandler {
  constructor(private readonly qx: Services) {}

  getController(module: CourseModule): RowInitialiser {
    const { $qxCourse: course, $qxNavigation: navigation } = this.qx
    const { modname, name, url } = module
    return (row) => {
      row.title = name
      row.icon = course.getModuleIconSrc(modname)
      row.class = `qx-course-default-handler qx-course-module-${modname}-handler`
      row.action = () => navigation.go('site.qx_course-modcontent', { module })
      // Checked last, so a module without an address still gets its title, icon, class and tap
      // action, but `row.buttons` stays unset.
      if (!url) return
      const action = () => openSitePage(this.qx, url)
      row.buttons = [{ icon: openOutline, label: 'qx.core.openinbrowser', action }]
    }
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxCourseContentHandler: CourseContentHandler
  }
}
