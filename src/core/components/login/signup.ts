import { reactive, ref, shallowRef } from 'vue'
import { ignore } from '@/kernel/log'
import { useView } from '@/kernel/navigation/view'
import type { Services } from '@/kernel/services'
import type { AjaxError } from '@/core/sites/calls/answers'
import type { PublicConfig } from '@/core/sites/types'
import { cleanTags } from '@/core/text/markup'
import { useScreenData } from '@/core/ui/page/screen-data'
import type { SignupSettings } from './wire'

/** The form's values. Custom profile fields add theirs under names of their own. */
export interface SignupValues {
  username: string
  password: string
  email: string
  email2: string
  city: string
  country: string
  recaptcharesponse: string
  policyagreed: boolean
  [field: string]: unknown
}

export const emptyValues = (): SignupValues => ({
  username: '',
  password: '',
  email: '',
  email2: '',
  city: '',
  country: '',
  recaptcharesponse: '',
  policyagreed: false,
})

/** Reads the settings of a site's sign-up form. Rejects with the text of the failure, if it has one. */
export function readSignupSettings(qx: Services, siteurl: string): Promise<SignupSettings> {
  return qx.$qxWS.callAjax('auth_email_get_signup_settings', {}, { siteurl }).catch(rejectText)
}

const rejectText = (failure: AjaxError) => Promise.reject(failure.error ?? failure)

export function allowsSignup(login: Services['$qxLoginHelper'], config?: PublicConfig): boolean {
  return config?.registerauth === 'email' && !login.isEmailSignupDisabled(config)
}

export function hasCaptcha(settings: SignupSettings): boolean {
  return !!settings.recaptchachallengehash && !!settings.recaptchachallengeimage
}

/** The only name fields that the site accepts, although its form may have more, such as a middle name. */
const acceptedNames = ['firstname', 'lastname']

/** The sign-up request. `redirect` is where the confirmation email leads. */
export function toSignupRequest(
  values: SignupValues,
  settings: SignupSettings,
  customprofilefields: unknown[],
  redirect?: string,
): Record<string, unknown> {
  const { username, password, email, city, country, recaptcharesponse } = values
  const names = settings.namefields
    .filter((field) => acceptedNames.includes(field))
    .map((field) => [field, cleanTags(String(values[field] ?? ''))])
  return {
    username: username.trim().toLowerCase(),
    password,
    ...Object.fromEntries(names),
    email: email.trim(),
    city: cleanTags(city),
    ...(country && { country }),
    ...(redirect && { redirect }),
    ...(hasCaptcha(settings) && {
      recaptchachallengehash: settings.recaptchachallengehash,
      recaptcharesponse,
    }),
    customprofilefields,
  }
}

/** The state and actions of the sign-up screen. */
export function useSignup(qx: Services, siteurl: string) {
  const { $qxLang: language, $qxLoginHelper: login, $qxSitesManager: sites, $qxUtil: util } = qx
  const config = shallowRef<PublicConfig>()
  const values = reactive(emptyValues())
  /** Whether the user has entered anything. */
  const isBegun = ref(false)
  const view = useView()
  const guard = util.blockLeaveView(view, async () => {
    if (isBegun.value) await util.showConfirm(language.instant('qx.core.confirmcanceledit'))
  })
  const { data: settings, isLoaded, refresh, retry } = useScreenData(begin)

  /** Loads the settings, or goes back when the site does not allow sign-up. */
  async function begin(): Promise<SignupSettings | undefined> {
    const found = await sites.getSitePublicConfig(siteurl).catch(rejectText)
    if (allowsSignup(login, found)) {
      config.value = found
      return readSettings()
    }
    const $a = language.instant('qx.login.auth_email')
    util.showErrorModal(language.instant('qx.login.signupplugindisabled', { $a }))
    await guard.back()
    return undefined
  }

  /** Every response has a new CAPTCHA. The user's input is kept. */
  async function readSettings(): Promise<SignupSettings> {
    const known = await readSignupSettings(qx, siteurl)
    for (const field of known.namefields) values[field] ??= ''
    values.city ||= known.defaultcity ?? ''
    values.country ||= known.country ?? ''
    values.recaptcharesponse = ''
    return known
  }

  function requestCaptcha(): Promise<boolean> {
    const read = async () => (settings.value = await readSettings())
    return util.perform(read, 'qx.core.errorloadingcontent')
  }

  async function create(): Promise<void> {
    const known = settings.value
    if (!known) return
    const sending = () => send(known)
    if (!(await util.perform(sending, 'qx.login.usernotaddederror', 'qx.core.sending'))) {
      // A CAPTCHA can be answered only once.
      settings.value = await readSettings().catch(ignore('renew the CAPTCHA', () => known))
      return
    }
    const $a = values.email.trim()
    // Go back first, so that the dialog returns the focus to a screen that still exists.
    await guard.back()
    util.showModal('qx.core.success', language.instant('qx.login.emailconfirmsent', { $a }))
  }

  /** Sends the sign-up form. Rejects with the site's warning, if there is one. */
  async function send(known: SignupSettings): Promise<void> {
    const fields = known.profilefields ?? []
    const launchPage = config.value?.launchurl
    const custom = await qx.$qxUserProfileFieldsDelegate.getDataForFields(
      fields,
      true,
      'email',
      values,
    )
    const redirect =
      launchPage && login.prepareForSSOLogin(siteurl, sites.determineService(siteurl), launchPage)
    const request = toSignupRequest(values, known, custom, redirect)
    const { success, warnings } = await qx.$qxWS
      .callAjax('auth_email_signup_user', request, { siteurl })
      .catch(rejectText)
    if (!success) return Promise.reject(warnings?.[0]?.message)
  }

  return {
    config,
    settings,
    isLoaded,
    refresh,
    retry,
    values,
    isBegun,
    requestCaptcha,
    create,
  }
}
