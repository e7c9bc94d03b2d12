/** What `core_user_add_user_device` is told about this device. */
export type DeviceRegistration = {
  appid: string
  name: string
  model?: string
  platform?: string
  version?: string
  pushid: string
  uuid?: string
}

declare module '@/core/sites/wire' {
  interface Answers {
    core_user_remove_user_device: { removed?: boolean }
  }
}
