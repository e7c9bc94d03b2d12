import { reactive } from 'vue'
import { useServices } from '@/kernel/vue'
import type { Attachment } from '@/core/files/attachments'
import { formatHtmlLines } from '@/core/text/markup'
import { userConfirms } from '@/core/util-service/confirm'

/**
 * The texts and attachments of a form, and whether the user has changed them. The result is the
 * `form` that `useEditing` takes. Settings whose loss needs no question stay outside of it.
 */
export function useDraft<Field extends string>(blank: Record<Field, string>) {
  type Values = Record<Field, string> & { files: Attachment[] }
  const qx = useServices()
  const { $qxFileUploaderHelper: uploader, $qxUtil: util } = qx
  let original: Values = { ...blank, files: [] }
  const values = reactive<object>({ ...blank, files: [] }) as Values

  /** Starts again from the given values, the others blank, and deletes the files picked so far. */
  function reset(given: Partial<Values> = {}) {
    uploader.clearTmpFiles(values.files)
    original = { ...blank, files: [], ...given }
    Object.assign(values, original, { files: [...original.files] })
  }

  function hasChanged(): boolean {
    const fields = Object.keys(blank) as Field[]
    const isTyped = fields.some((field) => values[field] !== original[field])
    return isTyped || uploader.areFileListDifferent(values.files, original.files)
  }

  /** Whether the draft may be dropped while the screen stays. Asks when it has changed. */
  async function mayDrop(): Promise<boolean> {
    return !hasChanged() || userConfirms(qx, 'qx.core.confirmloss')
  }

  /** The text of a `QxRichTextEditor` as HTML, also when that was a plain textarea. */
  async function html(field: Field): Promise<string> {
    const text = values[field]
    return (await util.isRichTextEditorEnabled()) ? text : formatHtmlLines(text, original[field])
  }

  return { values, reset, hasChanged, mayDrop, html, files: () => values.files }
}
