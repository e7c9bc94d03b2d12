/*
 * Lists external tools and prepares their launches. A request for launch data first passes
 * `openInstance`, which refuses a module closed to the caller; `signLaunch` then stores a launch
 * in the state and returns the form fields for the tool. The tool's handler later looks that
 * record up.
 */
import { now } from '../../content/dates.ts'
import { define, type Call } from '../../functions/define.ts'
import { int } from '../../parameters.ts'
import { fullName } from '../../records.ts'
import type { CourseModule } from '../../state.ts'
import type { Activity } from '../activity.ts'
import { defineList, defineView, describeInstance, fileContents, openInstance } from '../modules.ts'
import { foreignUrl } from '../seed.ts'
import { seedTools } from './content.ts'

function signLaunch({ site, state, user }: Call, module: CourseModule) {
  // Both values are random. The signature is not derived from the fields: it counts because the
  // stored launch holds the same one.
  const [nonce, signature] = [crypto.randomUUID(), crypto.randomUUID()]
  const time = now()
  state.toolLaunches.push({ nonce, signature, time, isUsed: false })
  // The time is sent as a text, like the other fields, while the stored launch keeps the number.
  const fields = {
    resource_link_title: module.name,
    lis_person_name_full: fullName(user),
    lis_person_contact_email_primary: user.email,
    oauth_nonce: nonce,
    oauth_timestamp: String(time),
    oauth_signature: signature,
    // Some tools have a parameter of this name, which hides the method of the form.
    submit: 'Launch',
    ext_submit: 'Press to launch this activity',
  }
  return {
    endpoint: `${foreignUrl(site.url)}/tool.php`,
    parameters: Object.entries(fields).map(([name, value]) => ({ name, value })),
    warnings: [],
  }
}

export const lti: Activity = {
  type: 'lti',
  seed: seedTools,
  functions: {
    mod_lti_get_ltis_by_courses: defineList('lti', 'ltis', (call, module) => ({
      ...describeInstance(call, module),
      icon: fileContents(call, module, 'icon').at(0)?.fileurl,
    })),
    mod_lti_get_tool_launch_data: define({ toolid: int }, (call, { toolid }) =>
      signLaunch(call, openInstance(call, 'lti', toolid)),
    ),
    mod_lti_view_lti: defineView('lti', 'ltiid'),
  },
}
