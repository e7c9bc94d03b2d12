/** Whether the user is logged in to the site when a message or notification is sent. */
export type PresenceState = 'loggedin' | 'loggedoff'

/** A way of delivery, such as email, with its setting for one kind of notification. */
export type OutputProcessor = {
  name: string
  displayname: string
  /** Set by the site; the user cannot change it. */
  locked: boolean
} & Record<PresenceState, { name: string; checked: boolean }>

/** One kind of message or notification. */
export type OutputPreference = {
  displayname: string
  preferencekey: string
  processors: OutputProcessor[]
  /** The processor whose switches are shown. Set by `getProcessorComponents`. */
  currentProcessor?: OutputProcessor
}

export type OutputComponent = {
  displayname: string
  notifications: OutputPreference[]
}

/** How a user gets messages, or notifications: the site sends both settings in this form. */
export type OutputPreferences = {
  disableall: number | boolean
  processors: { name: string; displayname: string; hassettings: boolean }[]
  components: OutputComponent[]
}
