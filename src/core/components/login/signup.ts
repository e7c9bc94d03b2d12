import { reactive, shallowRef, type Component } from 'vue'
import type { Services } from '@/kernel/services'
import type { AjaxError, PublicConfig } from '@/core/sites/types'
import { cleanTags } from '@/core/text/markup'
import { useScreenData } from '@/core/ui/screen-data'
import type { SignupProfileField, SignupSettings } from './wire'

/** What `$qxUserProfileFieldsDelegate` does for the sign-up. */
export interface ProfileFields {
  /** The control of one field. Takes `field`, `model`, `edit`, `signup` and `registerAuth`. */
  fieldComponent: Component
  getDataForFields(
    fields: SignupProfileField[],
    signup: boolean,
    registerAuth: string,
    model: object,
  ): Promise<unknown[]>
}

/** The form's values; those of custom fields stand under the names that their own fields give. */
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

/** Rejects with the text of the failure, if it has one. */
export function readSignupSettings(qx: Services, siteurl: string): Promise<SignupSettings> {
  return qx.$qxWS.callAjax('auth_email_get_signup_settings', {}, { siteurl }).catch(rejectText)
}

const rejectText = ({ error }: AjaxError) => Promise.reject(error)

export function allowsSignup(login: Services['$qxLoginHelper'], config?: PublicConfig): boolean {
  return config?.registerauth === 'email' && !login.isEmailSignupDisabled(config)
}

export function hasCaptcha(settings: SignupSettings): boolean {
  return !!settings.recaptchachallengehash && !!settings.recaptchachallengeimage
}

/** What the site is sent to create the account. `redirect` is where its letter leads back to. */
export function toSignupRequest(
  values: SignupValues,
  settings: SignupSettings,
  customprofilefields: unknown[],
  redirect?: string,
): Record<string, unknown> {
  const { username, password, email, city, country, recaptcharesponse } = values
  const names = settings.namefields.map((field) => [field, cleanTags(String(values[field] ?? ''))])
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

/** Creates an account on a site: what the sign-up screen knows and does. */
export function useSignup(qx: Services, siteurl: string) {
  const { $qxLang: language, $qxLoginHelper: login, $qxSitesManager: sites, $qxUtil: util } = qx
  const profileFields = qx.$qxAddonManager.get<ProfileFields>('$qxUserProfileFieldsDelegate')
  const config = shallowRef<PublicConfig>()
  const values = reactive(emptyValues())
  const { data: settings, isLoaded, refresh, retry } = useScreenData(begin)

  /** Leaves a site that does not let people create accounts. */
  async function begin(): Promise<SignupSettings | undefined> {
    const found = await sites.getSitePublicConfig(siteurl).catch(rejectText)
    if (allowsSignup(login, found)) {
      config.value = found
      return readSettings()
    }
    const $a = language.instant('qx.login.auth_email')
    util.showErrorModal(language.instant('qx.login.signupplugindisabled', { $a }))
    await qx.$qxNavigation.back()
    return undefined
  }

  /** Every answer brings a new captcha. What the user typed stays. */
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
      // The site takes the answer to a captcha once.
      settings.value = await readSettings().catch(() => known)
      return
    }
    const $a = values.email.trim()
    // First, so that the message gives the focus back to a screen that is still there.
    await qx.$qxNavigation.back()
    util.showModal('qx.core.success', language.instant('qx.login.emailconfirmsent', { $a }))
  }

  /** Rejects with what the site has against the account, if it says so. */
  async function send(known: SignupSettings): Promise<void> {
    const fields = known.profilefields ?? []
    const launchPage = config.value?.launchurl
    const custom = await profileFields?.getDataForFields(fields, true, 'email', values)
    const redirect =
      launchPage && login.prepareForSSOLogin(siteurl, sites.determineService(siteurl), launchPage)
    const request = toSignupRequest(values, known, custom ?? [], redirect)
    const { success, warnings } = await qx.$qxWS
      .callAjax('auth_email_signup_user', request, { siteurl })
      .catch(rejectText)
    if (!success) return Promise.reject(warnings?.[0]?.message)
  }

  const ProfileField = profileFields?.fieldComponent
  return {
    config,
    settings,
    isLoaded,
    refresh,
    retry,
    values,
    ProfileField,
    requestCaptcha,
    create,
  }
}
