import { md5 } from 'js-md5'
import type { Params } from '@/kernel/navigation/states'

/** A pending SSO login, stored in the settings until its callback arrives. */
export interface LaunchData {
  siteurl: string
  /** A nonce shared with the site, which signs its callback with it. */
  passport: string
  /** The screen to open once signed in; empty for the site's first one. */
  statename: string
  stateparams: Params
}

/** A completed SSO login. */
export interface BrowserLogin extends Omit<LaunchData, 'passport'> {
  token: string
  privateToken?: string
}

/** A random number from 0 up to 1000, as text. */
export function makePassport(): string {
  const [bits] = crypto.getRandomValues(new BigUint64Array(1))
  return String((Number(bits >> 11n) / 2 ** 53) * 1000)
}

export function launchAddress(
  launchPage: string,
  { service, passport, scheme }: Record<'service' | 'passport' | 'scheme', string>,
): string {
  return `${launchPage}?service=${service}&passport=${passport}&urlscheme=${scheme}`
}

/**
 * Parses the SSO callback (signature, token, private token). Returns undefined when the signature
 * does not match this login, under either http or https.
 */
export function checkAnswer(answer: string, launch: LaunchData): BrowserLogin | undefined {
  const [signature, token, privateToken] = answer.split(':::')
  const { passport, siteurl: launched, ...target } = launch
  const siteurl = [launched, switchProtocol(launched)].find(
    (address) => md5(address + passport) === signature,
  )
  return siteurl && token ? { ...target, siteurl, token, privateToken } : undefined
}

function switchProtocol(address: string): string {
  return address.includes('https://')
    ? address.replace('https://', 'http://')
    : address.replace('http://', 'https://')
}
