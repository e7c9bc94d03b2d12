import { activities } from '../activities/index.ts'
import { badgeFunctions } from './badges.ts'
import { calendarFunctions } from './calendar.ts'
import { commentFunctions } from './comments.ts'
import { competencyFunctions } from './competencies.ts'
import { completionFunctions } from './completion.ts'
import { contactFunctions } from './contacts.ts'
import { contentFunctions } from './contents.ts'
import { courseCompletionFunctions } from './course-completion.ts'
import { courseFunctions } from './courses.ts'
import type { Functions, OpenCall } from './define.ts'
import { deviceFunctions } from './devices.ts'
import { enrolmentFunctions } from './enrolment.ts'
import { fileFunctions } from './files.ts'
import { gradeFunctions } from './grades.ts'
import { groupFunctions } from './groups.ts'
import { notificationFunctions } from './notifications.ts'
import { messageFunctions } from './messages.ts'
import { noteFunctions } from './notes.ts'
import { openSignUpFunctions } from './sign-up.ts'
import { openSiteFunctions, ownFunctions } from './site.ts'
import { updateFunctions } from './updates.ts'
import { userFunctions } from './users.ts'

/** The functions for people who are signed in, a line for each area. */
export const siteFunctions: Functions = {
  ...badgeFunctions,
  ...calendarFunctions,
  ...commentFunctions,
  ...competencyFunctions,
  ...completionFunctions,
  ...contactFunctions,
  ...contentFunctions,
  ...courseCompletionFunctions,
  ...courseFunctions,
  ...deviceFunctions,
  ...enrolmentFunctions,
  ...fileFunctions,
  ...gradeFunctions,
  ...groupFunctions,
  ...notificationFunctions,
  ...messageFunctions,
  ...noteFunctions,
  ...ownFunctions,
  ...updateFunctions,
  ...userFunctions,
  ...Object.fromEntries(activities.flatMap(({ functions = {} }) => Object.entries(functions))),
}

/** The functions that need no token. */
export const openFunctions: Functions<OpenCall> = {
  ...openSignUpFunctions,
  ...openSiteFunctions,
}
