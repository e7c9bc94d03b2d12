import { ref } from 'vue'
import { useView } from '@/kernel/navigation/view'
import { useServices } from '@/kernel/vue'
import type { PluginHost } from './plugin-registry'
import { withFileUrls } from './plugins'

/** A plug-in's text as the model of an editor. Only a plain textarea shows the placeholders of embedded files. */
export function usePluginText(host: PluginHost, read: () => Promise<string>) {
  const { $qxUtil: util } = useServices()
  const { isUnasked } = useView().visit
  const model = ref<{ text: string }>()

  async function load() {
    try {
      const text = await read()
      const keepsPlaceholders = host.edit && !(await util.isRichTextEditorEnabled())
      model.value = { text: keepsPlaceholders ? text : withFileUrls(host.plugin, text) }
    } catch (error) {
      if (!isUnasked.value) {
        util.showErrorModalDefault(error, 'qxa.mod_assign.errorgetassignment')
      }
    }
  }

  void load()
  return { model, load }
}
