import { isPlatform } from '@ionic/vue'

/** Opens the system's file chooser; call it from a click. Rejects with nothing when it is dismissed. */
export function chooseFile(mimetypes: string[] = []): Promise<File> {
  const input = Object.assign(document.createElement('input'), { type: 'file', hidden: true })
  // Android's chooser honours only a single type.
  if (mimetypes.length === 1 || !isPlatform('android')) input.accept = mimetypes.join(', ')
  return new Promise<File>((resolve, reject) => {
    input.onchange = () => (input.files?.length ? resolve(input.files[0]) : reject())
    input.oncancel = () => reject()
    // Safari fires no change event on a detached input.
    document.body.append(input)
    input.click()
  }).finally(() => input.remove())
}
