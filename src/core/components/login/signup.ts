import { reactive, shallowRef, type Component } from 'vue'
import type { Services } from '@/kernel/services'
import type { AjaxError, PublicConfig } from '@/core/sites/types'
import { cleanTags } from '@/core/text/markup'
import type { SignupProfileField } from './helper'

/** What a site wants to know of people who create an account. */
export interface SignupSettings {
  /** The parts of a name, such as "firstname". */
  namefields: string[]
  passwordpolicy?: string
  /** The address of the site's policy. */
  sitepolicy?: string
  defaultcity?: string
  country?: string
  recaptchachallengehash?: string
  recaptchachallengeimage?: string
  profilefields?: SignupProfileField[]
}

interface SignupAnswer {
  success: boolean
  warnings?: { message: string }[]
}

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
  const settings = shallowRef<SignupSettings>()
  const values = reactive(emptyValues())

  async function load(): Promise<void> {
    try {
      const found = await sites.getSitePublicConfig(siteurl)
      if (!allowsSignup(login, found)) {
        const $a = language.instant('qx.login.auth_email')
        util.showErrorModal(language.instant('qx.login.signupplugindisabled', { $a }))
        await qx.$qxNavigation.back()
        return
      }
      config.value = found
      await loadSettings()
    } catch (error) {
      util.showErrorModal(error)
    }
  }

  /** Every answer brings a new captcha. What the user typed stays. */
  async function loadSettings(): Promise<void> {
    const known = await qx.$qxWS.callAjax<SignupSettings>(
      'auth_email_get_signup_settings',
      {},
      { siteurl },
    )
    for (const field of known.namefields) values[field] ??= ''
    values.city ||= known.defaultcity ?? ''
    values.country ||= known.country ?? ''
    values.recaptcharesponse = ''
    settings.value = known
  }

  async function requestCaptcha(): Promise<void> {
    const loading = util.showModalLoading()
    try {
      await loadSettings()
    } catch (error) {
      if (error) util.showErrorModal(error)
    } finally {
      loading.dismiss()
    }
  }

  async function create(): Promise<void> {
    const known = settings.value
    if (!known) return
    const loading = util.showModalLoading('qx.core.sending', true)
    const refusal = await send(known)
    // The site takes the answer to a captcha once.
    if (refusal !== undefined) await loadSettings().catch(() => {})
    loading.dismiss()
    if (refusal !== undefined) {
      util.showErrorModalDefault(refusal, 'qx.login.usernotaddederror')
      return
    }
    const $a = values.email.trim()
    util.showModal('qx.core.success', language.instant('qx.login.emailconfirmsent', { $a }))
    await qx.$qxNavigation.back()
  }

  /** Answers why there is no account, perhaps with an empty text; nothing when there is one. */
  async function send(known: SignupSettings): Promise<string | undefined> {
    const fields = known.profilefields ?? []
    const launchPage = config.value?.launchurl
    try {
      const custom = await profileFields?.getDataForFields(fields, true, 'email', values)
      const redirect =
        launchPage && login.prepareForSSOLogin(siteurl, sites.determineService(siteurl), launchPage)
      const { success, warnings } = await qx.$qxWS.callAjax<SignupAnswer>(
        'auth_email_signup_user',
        toSignupRequest(values, known, custom ?? [], redirect),
        { siteurl },
      )
      return success ? undefined : (warnings?.[0]?.message ?? '')
    } catch (failure) {
      const { error } = (failure ?? {}) as Partial<AjaxError>
      return typeof error === 'string' ? error : ''
    }
  }

  const ProfileField = profileFields?.fieldComponent
  return { config, settings, values, ProfileField, load, requestCaptcha, create }
}
