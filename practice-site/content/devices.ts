/** A phone that has registered for pushes. */
export interface Device {
  /**
   * Also the source of pushid and uuid, so it must be unique.
   */
  id: number
  userid: number
  appid: string
  name: string
  model: string
  platform: string
  version: string
  pushid: string
  uuid: string
  /** The user has switched pushes to it off. */
  isDisabled?: boolean
}

declare module '../state.ts' {
  interface SiteState {
    devices: Device[]
  }
}

/**
 * Uses the model as the name too. Device 2, for example, gets the pushid push-2 and the uuid
 * device-2.
 */
function device(id: number, userid: number, model: string, platform: string, version: string) {
  const appid = 'com.kelvra.variruzududa'
  return {
    id,
    userid,
    appid,
    name: model,
    model,
    platform,
    version,
    pushid: `push-${id}`,
    uuid: `device-${id}`,
  }
}

/**
 * User 3 has two devices, one with pushes off; on the others isDisabled is absent, not false.
 */
export const makeDevices = (): Device[] => [
  device(1, 3, 'Android phone', 'Android', '14'),
  { ...device(2, 3, 'iPad', 'iOS', '17.4'), isDisabled: true },
  device(3, 4, 'iPhone', 'iOS', '17.5'),
]
