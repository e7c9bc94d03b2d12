import { isPlatform } from '@ionic/vue'
import type { Services } from '@/kernel/services'

/** A line about the machine that helps people who look for a fault. */
export interface Diagnostic {
  /** A language key. */
  title: string
  /** A language key or a text. */
  value: string
  /** Shows what the line is about. */
  open?: () => unknown
}

/** What the shell of a phone tells of the machine. */
interface DeviceRecord {
  bridgeVersion?: string
  platform?: string
  version?: string
  model?: string
  uuid?: string
}

/** What is known of the application and the machine; what nobody can tell is left out. */
export async function readDiagnostics(qx: Services): Promise<Diagnostic[]> {
  const { $qxApp: app, $qxFS: files, qxCoreConfigConstants: configuration } = qx
  const { device } = window as { device?: DeviceRecord }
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
    ? () => qx.$qxHost.call('openItem', files.getBasePathInstant()).catch(() => {})
    : undefined
  return Object.entries(lines).flatMap(([name, value]) => {
    const open = name === 'filesystemroot' ? openFolder : undefined
    return value ? [{ title: `qx.settings.${name}`, value, open }] : []
  })
}

/** The address of the page itself; empty when no screen of a site is open. */
export function addressOfPage(address: string): string {
  const end = address.indexOf('#/site/')
  return end < 0 ? '' : address.slice(0, end)
}

/** A language key, or what the browser says of the system. */
export function operatingSystem(userAgent: string): string {
  if (isPlatform('android')) return 'qx.core.android'
  if (isPlatform('ios')) return 'qx.core.ios'
  if (userAgent.includes('Windows Phone')) return 'qx.core.windowsphone'
  return userAgent.match(/\((.*?)\)/)?.[1] || 'qx.core.unknown'
}
