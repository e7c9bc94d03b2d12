import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import type { CourseModule } from '../types'

/** Reports a view from a row's button, which has no screen, and checks if it has completed the module. */
export function reportModuleView(
  qx: Services,
  module: CourseModule,
  courseId: number,
  logging: Promise<unknown>,
) {
  const check = () => qx.$qxCourse.checkModuleCompletion(courseId, module.completionstatus)
  logging.then(check, ignore('log the view'))
}
