import { defineActivity } from '@/core/components/course/activity/define'
import type { CourseModule, ModuleRow } from '@/core/components/course/types'

/** The row shows `description` below its title, so the label's text moves from there into the title. */
function showText(row: ModuleRow, module: CourseModule & { descriptioncopy?: string }) {
  module.descriptioncopy = module.description || module.descriptioncopy
  module.description = ''
  row.title = module.descriptioncopy ?? ''
  row.icon = ''
}

/** A text between the activities of a section. It has no screen, so its row takes no tap. */
export const label = defineActivity({
  type: 'label',
  row: { extend: (row, { module }) => showText(row, module) },
})
