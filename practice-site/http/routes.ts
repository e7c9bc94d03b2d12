/*
 * Maps script paths to the handlers of the endpoints and pages, grouped by how they report a
 * refusal. `findRoute` looks up the script that `readRequest` has split from the address, and
 * `handle` then uses the handler or the `refuse` of the route it gets. A new script therefore
 * belongs in the group whose error format its clients expect.
 */
import { externalTool } from '../activities/lti/tool.ts'
import { json } from './answer.ts'
import { browserFile, foreignFile, tokenFile, upload } from '../endpoints/files.ts'
import { ajax, rest } from '../endpoints/functions.ts'
import { keyLogin, launch } from '../endpoints/launch.ts'
import { checkPlugin, token } from '../endpoints/sign-in.ts'
import { banner, captcha, logo, mobileStyles, siteStyles, themeImage } from '../endpoints/theme.ts'
import {
  agreeToPolicy,
  changePassword,
  confirm,
  editProfile,
  forgotPassword,
  login,
  logout,
  providerLogin,
} from '../pages/account.ts'
import { activity } from '../pages/activity.ts'
import { course, frontPage, myCourses } from '../pages/courses.ts'
import { canteen, library, mail, player, policy } from '../pages/info.ts'
import { refusalPage } from '../pages/layout.ts'
import { profile } from '../pages/profile.ts'
import { describe, refuseInError, refuseWithStatus, routes, type Route } from './route.ts'

/**
 * The same refusal looks different in each group: a plain object for REST, a list with one element
 * for AJAX, an `error` member with status 200 for sign-in and upload, the refusal's own status for
 * files and theme, and a page for what people open in a browser. The groups are spread into one
 * object, so a script listed twice would keep its later entry.
 */
const table = {
  ...routes((refusal) => json(describe(refusal)), {
    '/webservice/rest/server.php': rest,
  }),
  ...routes((refusal) => json([{ error: true, exception: describe(refusal) }]), {
    '/lib/ajax/service.php': ajax,
  }),
  ...routes(refuseInError, {
    '/login/token.php': token,
    '/local/mobile/check.php': checkPlugin,
    '/webservice/upload.php': upload,
  }),
  ...routes(refuseWithStatus, {
    '/webservice/pluginfile.php': tokenFile,
    '/pluginfile.php': browserFile,
    '/theme/image.php': themeImage,
    '/theme/mobile.css': mobileStyles,
    '/theme/site.css': siteStyles,
    '/theme/banner.svg': banner,
    '/theme/logo.svg': logo,
    '/theme/captcha.svg': captcha,
    '/elsewhere/leaf.jpg': foreignFile('leaf.jpg'),
    '/elsewhere/paramecium.webm': foreignFile('paramecium.webm'),
  }),
  ...routes(refusalPage, {
    '/index.php': frontPage,
    '/my/index.php': myCourses,
    '/course/index.php': frontPage,
    '/course/view.php': course,
    '/mod/*/view.php': activity,
    '/user/profile.php': profile,
    '/user/view.php': profile,
    '/user/edit.php': editProfile,
    '/user/policy.php': agreeToPolicy,
    '/login/index.php': login,
    '/login/logout.php': logout,
    '/login/change_password.php': changePassword,
    '/login/forgot_password.php': forgotPassword,
    '/login/confirm.php': confirm,
    '/auth/oauth2/login.php': providerLogin,
    '/admin/tool/mobile/launch.php': launch,
    '/local/mobile/launch.php': launch,
    '/admin/tool/mobile/autologin.php': keyLogin,
    '/info/policy.html': policy,
    '/info/library.html': library,
    '/info/canteen.html': canteen,
    '/mail': mail,
    '/elsewhere/player.html': player,
    '/elsewhere/tool.php': externalTool,
  }),
}

/** The route for a script. All activity types share one. */
export function findRoute(script: string): Route | undefined {
  const known = script.replace(/^\/mod\/\w+\//, '/mod/*/')
  return Object.hasOwn(table, known) ? table[known] : undefined
}
