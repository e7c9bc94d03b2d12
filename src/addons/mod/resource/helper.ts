/*
 * Opens a resource's file on behalf of the screens: the module's contents are fetched first, then
 * handed to the resource service.
 */
import type { Services } from '@/kernel/services'
import { reportModuleView } from '@/core/components/course/activity/report-view'
import type { CourseModule } from '@/core/components/course/types'

export class ResourceHelper {
  constructor(private readonly qx: Services) {}

  /** Opens the file for the row or the screen, reports the view, and shows a failure. */
  async openFile(module: CourseModule, courseId: number): Promise<void> {
    const { $qxaModResource: resources, $qxCourse: courses, $qxUtil: util } = this.qx
    const open = () =>
      courses.useContents(module, courseId, (files) => resources.openFile(files, module.id))
    // The view is reported only after a truthy result, and nothing waits for that report.
    if (await util.perform(open, 'qxa.mod_resource.errorwhileloadingthecontent')) {
      reportModuleView(this.qx, module, courseId, resources.logView(module.instance))
    }
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxaModResourceHelper: ResourceHelper
  }
}
