import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import type { CourseModule } from '../types'

/** For a row's button, which has no screen: checks completion once the report of a view has succeeded. */
export function reportModuleView(
  qx: Services,
  module: CourseModule,
  courseId: number,
  logging: Promise<unknown>,
) {
  const check = () => qx.$qxCourse.checkModuleCompletion(courseId, module.completionstatus)
  logging.then(check, ignore('log the view'))
}
