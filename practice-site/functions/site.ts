/*
 * Describes the site to the app, both to signed-in users and, through the public configuration, to
 * callers without an account. It also hands out keys for automatic sign-in, lists the installable
 * addons and records agreement to the site policy. Most answers are read straight from the
 * settings, with switches turned from booleans into 0 or 1. Only the sign-in key and the policy
 * agreement change the state. All functions for signed-in users are registered with the early
 * options.
 */
import { randomUUID } from 'node:crypto'
import { siteInfoFunction } from '../../src/core/sites/wire.ts'
import { privateTokenOf } from '../accounts.ts'
import { siteArea } from '../areas.ts'
import { describeFile, filesIn, pictureOf } from '../files/files.ts'
import { text } from '../parameters.ts'
import { fullName, siteHomeId } from '../records.ts'
import { Refusal } from '../refusal.ts'
import { sha256 } from '../files/sources.ts'
import { define, defineOpen, type Call, type Functions, type OpenCall } from './define.ts'

/** Options for functions that work before a forced password change and the like. */
const early = { beforeDuties: true }

/**
 * The functions list comes from offered, which belongs to the call, so it describes what this
 * call's service offers rather than a fixed set. Each advanced feature becomes a name with a value
 * of 0 or 1.
 */
function siteInfo({ site, state, user, offered }: Call) {
  const { settings } = state
  return {
    userid: user.id,
    username: user.username,
    fullname: fullName(user),
    firstname: user.firstname,
    lastname: user.lastname,
    siteurl: site.url,
    sitename: settings.sitename,
    userpictureurl: pictureOf(site, user),
    userhomepage: user.homepage,
    functions: offered.map((name) => ({ name })),
    release: settings.release,
    version: settings.version,
    mobilecssurl: `${site.url}/theme/mobile.css`,
    userquota: settings.userquota,
    usermaxuploadfilesize: settings.usermaxuploadfilesize,
    homecourseid: siteHomeId,
    downloadfiles: Number(settings.canDownload),
    uploadfiles: Number(settings.canUpload),
    usermanageownfiles: 1,
    advancedfeatures: Object.entries(settings.advancedfeatures).map(([name, isOn]) => ({
      name,
      value: Number(isOn),
    })),
  }
}

/**
 * The first name is a constant imported from the app's own source, so both sides use the same one.
 * These functions all need a signed-in user; those that do not are in openSiteFunctions.
 */
export const ownFunctions: Functions = {
  [siteInfoFunction]: define({}, siteInfo, early),

  tool_mobile_get_config: define(
    {},
    ({ state }) => ({
      settings: Object.entries(state.settings.config).map(([name, value]) => ({ name, value })),
      warnings: [],
    }),
    early,
  ),

  tool_mobile_get_autologin_key: define(
    { privatetoken: text },
    ({ site, state, user, service }, { privatetoken }) => {
      // The expected token is worked out from the user and the service together, so the comparison
      // is tied to both. A mismatch throws before any key is made.
      if (privatetoken !== privateTokenOf(site, { user, service })) {
        throw new Refusal('invalidprivatetoken', 'Invalid private token')
      }
      // The key is random and says nothing about the user by itself; state.loginKeys is what links
      // it to the user's id. It is returned beside the address, not built into it.
      const key = randomUUID()
      state.loginKeys[key] = user.id
      return { key, autologinurl: `${site.url}/admin/tool/mobile/autologin.php`, warnings: [] }
    },
    early,
  ),

  /** Lists the packages in the area, which are named "<component>-<addon>.zip". */
  tool_mobile_get_plugins_supporting_mobile: define(
    {},
    ({ site, state }) => ({
      plugins: filesIn(state, siteArea('tool_mobile/addons')).map((file) => {
        // "mod_game-chess.zip" gives component mod_game and addon chess. Only the first two pieces
        // are kept, so neither part may contain a hyphen: "mod_game-chess-pro.zip" would also give
        // chess.
        const [component, addon] = file.name.replace('.zip', '').split('-')
        const { fileurl, filesize } = describeFile(site, file)
        // The hash is taken from the file's content, so it changes with the package even though
        // the version stays '1'.
        const filehash = sha256(file.source)
        const { dependencies = [] } = file
        return { component, addon, version: '1', fileurl, filehash, filesize, dependencies }
      }),
      warnings: [],
    }),
    early,
  ),

  core_user_agree_site_policy: define(
    {},
    ({ user }) => {
      // This must be worked out before hasAgreed is set below, or the first agreement would
      // already be reported as a repeat.
      const warnings = user.hasAgreed
        ? [
            {
              item: 'user',
              itemid: user.id,
              warningcode: 'alreadyagreed',
              message: 'Agreed before',
            },
          ]
        : []
      user.hasAgreed = true
      // The first call gives status true without warnings. A second one gives false with the
      // alreadyagreed warning and leaves the user as it was.
      return { status: !warnings.length, warnings }
    },
    early,
  ),
}

export const openSiteFunctions: Functions<OpenCall> = {
  tool_mobile_get_public_config: defineOpen({}, ({ site, state }) => {
    const { settings } = state
    // Both are optional and switch on by being present. The maintenance text is its own switch:
    // without it, maintenanceenabled is 0 and the message is empty. Without an identity provider
    // the list of providers is empty.
    const { identityProvider, maintenance } = settings
    const providerUrl = `${site.url}/auth/oauth2/login.php?id=1`
    return {
      wwwroot: site.url,
      httpswwwroot: site.url,
      sitename: settings.sitename,
      guestlogin: 0,
      rememberusername: 0,
      authloginviaemail: 0,
      registerauth: settings.hasSignup ? 'email' : '',
      forgottenpasswordurl: '',
      authinstructions: settings.authinstructions,
      authnoneenabled: 0,
      enablewebservices: Number(settings.hasWebServices),
      enablemobilewebservice: Number(settings.hasMobileServices),
      maintenanceenabled: Number(!!maintenance),
      maintenancemessage: maintenance ?? '',
      typeoflogin: settings.typeoflogin,
      launchurl: `${site.url}/admin/tool/mobile/launch.php`,
      mobilecssurl: `${site.url}/theme/mobile.css`,
      logourl: `${site.url}/theme/logo.svg`,
      tool_mobile_disabledfeatures: settings.config.tool_mobile_disabledfeatures,
      identityproviders: identityProvider
        ? [
            {
              name: identityProvider,
              iconurl: `${site.url}/theme/image.php/kelvra/identity/1/icon`,
              url: providerUrl,
            },
          ]
        : [],
      warnings: [],
    }
  }),
}
