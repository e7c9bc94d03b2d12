import { reactive } from 'vue'
import { useServices } from '@/kernel/vue'
import { useDelayedRefresh, type CachedAnswer } from './delayed-refresh'
import type { OutputPreference, OutputProcessor, PresenceState } from './wire'

/** The names of the processors that are on in a state, joined as the site stores them. */
export function preferenceValue({ processors }: OutputPreference, state: PresenceState): string {
  const names = processors.filter((processor) => processor[state].checked).map(({ name }) => name)
  return names.join(',') || 'none'
}

export type PreferenceSaving = Omit<ReturnType<typeof usePreferenceSaving>, 'read'>

/** Saves the switches of the message and notification preferences. A switch turns back if its save fails. */
export function usePreferenceSaving<T>(cache: CachedAnswer<T>) {
  const { $qxSite: site, $qxUser: users, $qxUtil: util } = useServices()
  const siteId = site.getId()
  const updating = reactive(new Set<string>())
  const keyOf = ({ preferencekey }: OutputPreference, state: string) => `${preferencekey}_${state}`
  const { read, track, refreshLater } = useDelayedRefresh(cache)

  /** `processor` must be one of the records in `preference.processors`, not a copy. */
  async function changePreference(
    preference: OutputPreference,
    state: PresenceState,
    processor: OutputProcessor,
    isOn: boolean,
  ) {
    const setting = processor[state]
    setting.checked = isOn
    updating.add(keyOf(preference, state))
    try {
      const name = keyOf(preference, setting.name)
      const value = preferenceValue(preference, state)
      await track(users.updateUserPreference(name, value, undefined, siteId))
      refreshLater()
    } catch (error) {
      util.showErrorModalDefault(error, 'qx.core.error')
      setting.checked = !isOn
    } finally {
      updating.delete(keyOf(preference, state))
    }
  }

  /** Saves a switch that stands alone, behind the "Sending" overlay. */
  async function changeSwitch<Field extends string>(
    record: Record<Field, unknown>,
    field: Field,
    isOn: boolean,
    save: () => Promise<unknown>,
  ) {
    record[field] = isOn
    const isSaved = await track(util.perform(save, 'qx.core.error', 'qx.core.sending'))
    if (isSaved) refreshLater()
    else record[field] = !isOn
  }

  return {
    read,
    changePreference,
    changeSwitch,
    isUpdating: (preference: OutputPreference, state: PresenceState) =>
      updating.has(keyOf(preference, state)),
  }
}
