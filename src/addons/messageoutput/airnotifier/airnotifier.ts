import type { Services } from '@/kernel/services'
import type { UserDevice } from './wire'

const listFunction = 'message_airnotifier_get_user_devices'
const enableFunction = 'message_airnotifier_enable_device'
const cacheKey = 'qxaMessageOutputAirnotifier:userDevices'

/** The user's devices on a site. Without a site id, operations use the current site. */
export class Airnotifier {
  constructor(private readonly qx: Services) {}

  async getUserDevices(siteId?: string): Promise<UserDevice[]> {
    const site = await this.qx.$qxSitesManager.getSite(siteId)
    const params = { appid: this.qx.qxCoreConfigConstants.app_id }
    return (await site.read(listFunction, params, { cacheKey })).devices
  }

  async invalidateUserDevices(siteId?: string): Promise<void> {
    const site = await this.qx.$qxSitesManager.getSite(siteId)
    await site.invalidateWsCacheForKey(cacheKey)
  }

  /** Switches pushes to a device on or off. If the site refuses, rejects with its warning, if any. */
  async enableDevice(deviceId: number, enable: boolean, siteId?: string): Promise<void> {
    const site = await this.qx.$qxSitesManager.getSite(siteId)
    const answer = await site.write(enableFunction, { deviceid: deviceId, enable: Number(enable) })
    if (!answer.success) return Promise.reject(answer.warnings?.[0]?.message)
  }

  isEnabled(): boolean {
    return [listFunction, enableFunction].every((name) => this.qx.$qxSite.wsAvailable(name))
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxaMessageOutputAirnotifier: Airnotifier
  }
}
