/*
 * Registers the content package activity, whose contents start with the structure and go on with
 * the files, and its requests to list and view packages.
 */
import type { Activity } from '../activity.ts'
import {
  defineList,
  defineView,
  describeInstance,
  fileContents,
  structureContent,
} from '../modules.ts'
import { seedPackages } from './content.ts'

export const imscp: Activity = {
  type: 'imscp',
  seed: seedPackages,
  contents: (call, module) => [structureContent(module), ...fileContents(call, module)],
  functions: {
    mod_imscp_get_imscps_by_courses: defineList('imscp', 'imscps', describeInstance),
    mod_imscp_view_imscp: defineView('imscp', 'imscpid'),
  },
}
