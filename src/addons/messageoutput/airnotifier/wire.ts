/** A device on which the user receives this application's pushes. */
export type UserDevice = {
  id: number
  model: string
  pushid: string
  enable: number | boolean
}

declare module '@/core/sites/wire' {
  interface Answers {
    message_airnotifier_get_user_devices: { devices: UserDevice[] }
    message_airnotifier_enable_device: { success: boolean; warnings?: { message: string }[] }
  }
}
