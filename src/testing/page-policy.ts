import { pagePolicy } from '@/core/page-policy'

/** Runs the rest of the test file under the built page's content security policy. */
export function enforcePagePolicy() {
  const meta = { httpEquiv: 'Content-Security-Policy', content: pagePolicy() }
  document.head.append(Object.assign(document.createElement('meta'), meta))
}
