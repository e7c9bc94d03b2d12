import { isPlatform } from '@ionic/vue'
import { getMimeType } from '@/core/files/mime'

/**
 * Opens the system's file chooser for MIME types and extensions; call it from a click. Rejects with nothing when
 * it is dismissed.
 */
export function chooseFile(accepted: string[] = []): Promise<File> {
  const input = Object.assign(document.createElement('input'), { type: 'file', hidden: true })
  // Android's chooser honours only a single type, without that type's extension beside it.
  const types = new Set(accepted.map((type) => getMimeType(type) ?? type))
  if (!isPlatform('android')) input.accept = accepted.join(', ')
  else if (types.size === 1) input.accept = [...types].join()
  return new Promise<File>((resolve, reject) => {
    input.onchange = () => (input.files?.length ? resolve(input.files[0]) : reject())
    input.oncancel = () => reject()
    // Safari fires no change event on a detached input.
    document.body.append(input)
    input.click()
  }).finally(() => input.remove())
}
