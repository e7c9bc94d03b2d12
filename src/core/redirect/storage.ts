/*
 * Carries one redirect across a page reload in local storage, as four separate entries that a
 * later redirect overwrites. Strings in the parameters pass through the password filter before
 * they are stored. Neither function throws when storage fails: storing logs the error, and reading
 * returns an empty object.
 */
import { ignore, type Logger } from '@/kernel/log'
import type { Params } from '@/kernel/navigation/states'
import { withoutPasswords } from '@/kernel/passwords'
import { deviceTime } from '@/core/util/times'

const keys = {
  siteid: 'qxCoreRedirectSiteId',
  state: 'qxCoreRedirectState',
  params: 'qxCoreRedirectParams',
  timemodified: 'qxCoreRedirectTime',
}

/** The screen to open after a page reload. */
export interface Redirect {
  siteid?: string | null
  state?: string | null
  params?: Params | null
  /** When it was stored: milliseconds since the epoch, as a string. */
  timemodified?: string | null
}

/**
 * `JSON.stringify` calls this for nested values too, so strings deep in the parameters are
 * filtered as well.
 */
function dropPasswords(_key: string, value: unknown) {
  return typeof value === 'string' ? withoutPasswords(value) : value
}

export function storeRedirect(siteId: string, state: string, params: Params | '') {
  try {
    localStorage.setItem(keys.siteid, siteId)
    localStorage.setItem(keys.state, state)
    localStorage.setItem(keys.params, JSON.stringify(params, dropPasswords))
    localStorage.setItem(keys.timemodified, String(deviceTime()))
  } catch (error) {
    ignore('store the redirect')(error)
  }
}

export function readRedirect(log: Pick<Logger, 'error'>): Redirect {
  try {
    // Null if nothing was stored, and then passed on as null. Empty parameters are stored as two
    // quotation marks, which parse back to an empty string.
    const params = localStorage.getItem(keys.params)
    return {
      siteid: localStorage.getItem(keys.siteid),
      state: localStorage.getItem(keys.state),
      params: params ? JSON.parse(params) : params,
      timemodified: localStorage.getItem(keys.timemodified),
    }
  } catch (error) {
    log.error('Error loading redirect data:', error)
    return {}
  }
}
