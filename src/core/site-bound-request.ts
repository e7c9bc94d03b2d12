import { addHiddenFrame } from './util/hidden-frame'
import { siteOrigins } from './util/redirects'

/** The origins that a content security policy can name. IPv6 addresses, for example, are none of them. */
const policySource = /^https?:\/\/[a-z\d.-]+(:\d+)?$/

const requestClasses = new Map<string, typeof XMLHttpRequest>()

/**
 * An XMLHttpRequest that follows no redirect out of the URL's site; such a redirect ends with status 0.
 *
 * XMLHttpRequest has no redirect mode, and fetch has neither upload progress nor a synchronous form.
 * But `connect-src` is checked at every hop, so the request comes from an iframe with that policy.
 */
export function createSiteBoundRequest(url: string): XMLHttpRequest {
  const origins = siteOrigins(new URL(url, document.baseURI).href)
  if (!origins.every((origin) => policySource.test(origin))) return new XMLHttpRequest()
  const policy = `connect-src ${origins.join(' ')}`
  const Request = requestClasses.get(policy) ?? requestClassUnder(policy)
  requestClasses.set(policy, Request)
  return new Request()
}

function requestClassUnder(policy: string): typeof XMLHttpRequest {
  const frame = addHiddenFrame().contentWindow as Window & typeof globalThis
  const meta = { httpEquiv: 'Content-Security-Policy', content: policy }
  frame.document.head.append(Object.assign(frame.document.createElement('meta'), meta))
  return frame.XMLHttpRequest
}
