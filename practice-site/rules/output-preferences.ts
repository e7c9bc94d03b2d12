import type { OutputPreferences, PresenceState } from '../../src/core/components/settings/wire.ts'
import type { User } from '../state.ts'

/** A kind of message or notification that the site sends. */
export interface Provider {
  /** The heading under which it is listed. */
  component: string
  displayname: string
  preferencekey: string
  /** The processors that are on until the user chooses, such as "popup,email". */
  defaults: Record<PresenceState, string>
  /** The processors that users cannot change. */
  locked?: string[]
}

const processors = [
  { name: 'popup', displayname: 'Web', hassettings: false },
  { name: 'email', displayname: 'Email', hassettings: true },
  { name: 'airnotifier', displayname: 'Mobile', hassettings: true },
]

/** A user's choices, as the message and the notification preferences both report them. */
export function describePreferences(user: User, providers: Provider[]): OutputPreferences {
  const describe = ({ displayname, preferencekey, defaults, locked = [] }: Provider) => {
    const setting = (processor: string, state: PresenceState) => {
      const chosen = user.preferences?.[`${preferencekey}_${state}`] ?? defaults[state]
      return { name: state, checked: chosen.split(',').includes(processor) }
    }
    return {
      displayname,
      preferencekey,
      processors: processors.map(({ name, displayname }) => ({
        name,
        displayname,
        locked: locked.includes(name),
        loggedin: setting(name, 'loggedin'),
        loggedoff: setting(name, 'loggedoff'),
      })),
    }
  }
  const components = [...new Set(providers.map(({ component }) => component))].map((name) => ({
    displayname: name,
    notifications: providers.filter(({ component }) => component === name).map(describe),
  }))
  return { disableall: Number(!!user.emailstop), processors, components }
}
