/*
 * Derives what the preferences screen shows for one processor from the loaded preferences and a
 * chosen name. Everything returned is computed from these two, so a refresh or another choice
 * updates the tables, the other processors and the settings link together.
 */
import { computed, ref, type Ref } from 'vue'
import { useServices } from '@/kernel/vue'
import type { OutputPreferences } from '@/core/components/settings/wire'

/** The processor, such as email, whose preferences are shown. It stays chosen across refreshes. */
export function useProcessor(preferences: Ref<OutputPreferences | undefined>) {
  const { $qxAddonManager: addons, $qxSettingsHelper: helper } = useServices()
  const outputs = addons.get('$qxaMessageOutputDelegate')
  // Holds the name and not the processor itself, because a refresh brings new objects.
  const chosenName = ref('airnotifier')

  const current = computed(() =>
    helper.getProcessor(preferences.value?.processors, chosenName.value),
  )

  const tables = computed(() => {
    if (!preferences.value || !current.value) return []
    const components = helper.getProcessorComponents(
      current.value.name,
      preferences.value.components,
    )
    return components.map(({ displayname, notifications }) => ({
      title: displayname,
      rows: notifications.flatMap((preference) => {
        const { displayname: label, currentProcessor: processor } = preference
        // A preference without an entry for this processor gets no row; flatMap drops the empty
        // array.
        return processor ? [{ label, preference, processor }] : []
      }),
    }))
  })

  /** The processor's own settings screen, when it has one that the application supports. */
  const settings = computed(() => {
    const processor = current.value
    // Both must hold: the site reports settings, and a handler is registered for that processor.
    if (!processor?.hassettings || !outputs?.hasHandler(processor.name)) return undefined
    return {
      preferencesLabel: outputs.getPreferenceLabel(processor.name),
      open: () => outputs.openPreferencesViewFor(processor),
    }
  })

  return {
    currentProcessor: current,
    otherProcessors: computed(() =>
      preferences.value?.processors.filter((processor) => processor !== current.value),
    ),
    changeProcessor: (name: string) => (chosenName.value = name),
    tables,
    settings,
  }
}
