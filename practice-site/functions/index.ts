import { completionFunctions } from './completion.ts'
import { contentFunctions } from './contents.ts'
import { courseFunctions } from './courses.ts'
import type { Functions, OpenCall } from './define.ts'
import { enrolmentFunctions } from './enrolment.ts'
import { fileFunctions } from './files.ts'
import { groupFunctions } from './groups.ts'
import { openSignUpFunctions } from './sign-up.ts'
import { openSiteFunctions, ownFunctions } from './site.ts'
import { userFunctions } from './users.ts'

/** The functions for people who are signed in, a line for each area. */
export const siteFunctions: Functions = {
  ...completionFunctions,
  ...contentFunctions,
  ...courseFunctions,
  ...enrolmentFunctions,
  ...fileFunctions,
  ...groupFunctions,
  ...ownFunctions,
  ...userFunctions,
}

/** The functions that need no token. */
export const openFunctions: Functions<OpenCall> = {
  ...openSignUpFunctions,
  ...openSiteFunctions,
}
