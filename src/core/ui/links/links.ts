import type { Services } from '@/kernel/services'
import { isLocalFile, isOnlineAddress } from '@/core/files/addresses'
import { safeDecodeURIComponent } from '@/core/util/decoding'
import { scrollToElement } from '@/core/util/elements'
import { resolveOnSite, restoreScheme } from '@/core/util/urls'

export interface LinkOptions {
  /** Tries the content link handlers first, which open a screen of the application. */
  captureLink?: boolean
  /** Opens web pages in the in-app browser instead of the system's. */
  inApp?: boolean
  /** Auto-login: always, never, or only for URLs of the current site. */
  autoLogin?: 'yes' | 'no' | 'check'
}

/** Routes the clicks on an anchor through `openLink`. */
export function makeLink(qx: Services, link: Element, options: LinkOptions = {}) {
  const follow = (event: Event) => void followLink(qx, event as MouseEvent, link, options)
  link.addEventListener('click', follow)
  link.addEventListener('auxclick', follow)
}

/** The click handler of a link. Without an href the click keeps its default behaviour. */
export async function followLink(
  qx: Services,
  event: MouseEvent,
  link: Element,
  options: LinkOptions = {},
): Promise<void> {
  const address = link.getAttribute('href') ?? link.getAttribute('xlink:href')
  const isRightButton = event.button > 1
  if (event.defaultPrevented || isRightButton || address === null) return
  event.preventDefault()
  // An empty URL is that of the page: following it would reload the application.
  if (!address) return
  event.stopPropagation()
  await openLink(qx, address, options, link)
}

/** Opens a URL: a screen, a local file, an anchor on the screen that holds `link`, or a browser. */
export async function openLink(
  qx: Services,
  address: string,
  { captureLink, inApp = false, autoLogin = 'check' }: LinkOptions = {},
  link: Element = document.body,
): Promise<void> {
  const user = qx.$qxSite.getId()
  // Handlers would take "//other.example/mod/1" for a page of the current site.
  const absolute = address.startsWith('#') ? address : resolveOnSite(address, qx.$qxSite.getURL())
  if (captureLink && (await qx.$qxContentLinksHelper.handleLink(absolute))) return
  if (qx.$qxSite.getId() !== user) return
  // The in-app browser cannot open the mail program, or a phone number.
  const isPageInApp = inApp && isOnlineAddress(absolute)
  const ownScheme = `${qx.qxCoreConfigConstants.customurlscheme}:`
  if (isLocalFile(address)) {
    await qx.$qxUtil.openFile(address).catch((error) => qx.$qxUtil.showErrorModal(error))
  } else if (address.startsWith('#')) {
    openInPage(qx, address.slice(1), link)
  } else if (address.startsWith(ownScheme)) {
    // Opens the address in the launch URL. The launch URL itself could lead to the sign-in form of any site.
    const launchPrefix = `${ownScheme}//link=`
    if (!address.startsWith(launchPrefix)) return
    const linked = address.slice(launchPrefix.length)
    const isEncoded = /^https?%3a/i.test(linked)
    const target = restoreScheme(isEncoded ? safeDecodeURIComponent(linked) : linked)
    await openLink(qx, target, { captureLink: true, inApp, autoLogin }, link)
  } else if (!qx.$qxSite.isLoggedIn() || autoLogin === 'no') {
    if (isPageInApp) qx.$qxUtil.openInApp(absolute)
    else qx.$qxUtil.openInBrowser(absolute)
  } else {
    await (autoLogin === 'yes'
      ? qx.$qxSite.openWithAutoLogin(isPageInApp, absolute)
      : qx.$qxSite.openWithAutoLoginIfSameSite(isPageInApp, absolute))
  }
}

/** A fragment is either a route or an anchor on the current screen. */
function openInPage(qx: Services, name: string, link: Element) {
  if (name.startsWith('/')) {
    const target = qx.$qxNavigation.states.findLinked(`#${name}`)
    if (target) void qx.$qxNavigation.go(target.state, target.params)
  } else if (name) {
    const screen = link.closest('.ion-page') ?? document.body
    const names = [name, safeDecodeURIComponent(name)].map(CSS.escape)
    const selectors = names.map((text) => `[id="${text}"], [name="${text}"]`)
    scrollToElement(screen, selectors.join())
  }
}
