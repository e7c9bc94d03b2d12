import { isPlatform } from '@ionic/vue'
import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'

/** A line of device information, for troubleshooting. */
export interface Diagnostic {
  /** A language key. */
  title: string
  /** A language key or a text. */
  value: string
  /** Opens the item, such as a folder. */
  open?: () => unknown
}

/** Application and device information; unavailable values are left out. */
export async function readDiagnostics(qx: Services): Promise<Diagnostic[]> {
  const { $qxApp: app, $qxFS: files, qxCoreConfigConstants: configuration } = qx
  const device = app.getDevice()
  const yesOrNo = (isTrue: boolean) => (isTrue ? 'qx.core.yes' : 'qx.core.no')
  const lines: Record<string, string | undefined> = {
    versionname: configuration.versionname,
    versioncode: configuration.versioncode,
    filesystemroot: files.isAvailable() ? await files.getBasePath() : '',
    navigatoruseragent: navigator.userAgent,
    navigatorlanguage: navigator.language,
    locationhref: addressOfPage(location.href),
    appready: yesOrNo(app.isReady()),
    displayformat: app.isTablet() ? 'qx.core.tablet' : 'qx.core.phone',
    deviceos: operatingSystem(navigator.userAgent),
    currentlanguage: await qx.$qxLang.getCurrentLanguage(),
    networkstatus: app.isOnline() ? 'qx.core.online' : 'qx.core.offline',
    wificonnection: yesOrNo(!app.isNetworkAccessLimited()),
    devicewebworkers: yesOrNo('Worker' in window && 'createObjectURL' in URL),
    devicebridge: device?.bridgeVersion,
    deviceplatform: device?.platform,
    deviceosversion: device?.version,
    devicemodel: device?.model,
    deviceid: device?.uuid,
    storagetype: app.getDB().getType(),
    localnotifavailable: yesOrNo(qx.$qxLocalNotifications.isAvailable()),
  }
  // Only the desktop program can show a folder.
  const openFolder = app.isDesktop()
    ? () => qx.$qxHost.call('openItem', files.getBasePathInstant()).catch(ignore('open the folder'))
    : undefined
  return Object.entries(lines).flatMap(([name, value]) => {
    const open = name === 'filesystemroot' ? openFolder : undefined
    return value ? [{ title: `qx.settings.${name}`, value, open }] : []
  })
}

/** The page's URL without its route; empty outside a site's screens. */
export function addressOfPage(address: string): string {
  const end = address.indexOf('#/site/')
  return end < 0 ? '' : address.slice(0, end)
}

/** A language key, or the platform part of the user agent. */
export function operatingSystem(userAgent: string): string {
  if (isPlatform('android')) return 'qx.core.android'
  if (isPlatform('ios')) return 'qx.core.ios'
  if (userAgent.includes('Windows Phone')) return 'qx.core.windowsphone'
  return userAgent.match(/\((.*?)\)/)?.[1] || 'qx.core.unknown'
}
