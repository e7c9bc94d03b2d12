/*
 * Keeps the devices that users register, in one list in the site state shared by everybody. Each
 * function therefore matches the caller's id as well as the device. Registering and removing
 * recognise a device by its `uuid`, while switching it on or off uses the id given at
 * registration.
 */
import { flag, int, text } from '../parameters.ts'
import { nextId } from '../records.ts'
import { define, type Functions } from './define.ts'

export const deviceFunctions: Functions = {
  core_user_add_user_device: define(
    {
      appid: text,
      name: text,
      model: text,
      platform: text,
      version: text,
      pushid: text,
      uuid: text,
    },
    ({ state: { devices }, user }, device) => {
      // Registering again updates the entry in place. The declared parameters include neither
      // `id`, `userid` nor `isDisabled`, so these survive. Two users with the same `uuid` get an
      // entry each.
      const known = devices.find(({ userid, uuid }) => userid === user.id && uuid === device.uuid)
      const id = nextId(devices)
      if (known) Object.assign(known, device)
      else devices.push({ ...device, id, userid: user.id })
      return []
    },
  ),

  core_user_remove_user_device: define({ appid: text, uuid: text }, ({ state, user }, { uuid }) => {
    // Comparing lengths tells whether anything was removed; removing an unknown device answers
    // false instead of failing.
    const before = state.devices.length
    state.devices = state.devices.filter((one) => one.userid !== user.id || one.uuid !== uuid)
    return { removed: state.devices.length < before, warnings: [] }
  }),

  message_airnotifier_get_user_devices: define({ appid: text }, ({ state, user }, { appid }) => ({
    devices: state.devices
      .filter((device) => device.userid === user.id && device.appid === appid)
      .map(({ isDisabled, ...device }) => ({ ...device, enable: Number(!isDisabled) })),
    warnings: [],
  })),

  message_airnotifier_enable_device: define(
    { deviceid: int, enable: flag },
    ({ state, user }, { deviceid, enable }) => {
      const device = state.devices.find(({ id, userid }) => id === deviceid && userid === user.id)
      if (!device) {
        return { success: false, warnings: [{ message: 'This device is no longer registered.' }] }
      }
      // The state stores the opposite of what the client sends, so a new device without this field
      // counts as enabled.
      device.isDisabled = !enable
      return { success: true, warnings: [] }
    },
  ),
}
