import { expect, vi } from 'vitest'
import { locators, page, type Locator } from 'vitest/browser'
import '@/theme/theme.css'
import type { Services } from '@/kernel/services'
import { openApplication } from './application'
import { signIn } from './signed-in'

locators.extend({ visible: () => 'visible=true' })

declare module 'vitest/browser' {
  interface LocatorSelectors {
    visible(): Locator
  }
}

/** Opens the application with the student signed in, at a state or else at the initial page. */
export async function openSignedIn(qx: Services, state = '', params = {}) {
  await openApplication(qx)
  await qx.$qxApp.ready()
  await waitForState(qx, 'qx_login.site')
  await signIn(qx)
  await qx.$qxLoginHelper.openState(state, params)
}

export function waitForState(qx: Services, state: string) {
  return vi.waitFor(() => expect(qx.$qxNavigation.current?.name).toBe(state))
}

/** Screens below the top stay in the document, so this looks at visible elements only. */
export function shownText(text: string | RegExp) {
  return page.getByText(text, { exact: true }).visible()
}

/** Scrolls to the end of a list. That loads a page only once the list has noticed that its end was out of sight. */
export async function scrollToEnd() {
  const end = document.querySelector('.qx-load-more')!
  await new Promise((resolve) => new IntersectionObserver(resolve).observe(end))
  end.scrollIntoView()
}

export function button(name: string | RegExp) {
  return page.getByRole('button', { name, exact: true })
}
