import type { Services } from '@/kernel/services'
import type { PickedAttachment } from '@/core/files/attachments'

/** A file in the temporary folder, as if the user had just picked it. */
export function pickedFile(qx: Services, name: string, content = name): Promise<PickedAttachment> {
  return qx.$qxFS.writeFile(`tmp/${crypto.randomUUID()}/${name}`, content)
}

/** Answers the next file chooser that the page opens with this file; without one, dismisses it. */
export function answerFileChooser(file?: File): Promise<HTMLInputElement> {
  return new Promise((resolve) => {
    const answer = (event: Event) => {
      const input = event.target
      if (!(input instanceof HTMLInputElement) || input.type !== 'file') return
      document.removeEventListener('click', answer, true)
      event.preventDefault()
      const transfer = new DataTransfer()
      if (file) transfer.items.add(file)
      input.files = transfer.files
      input.dispatchEvent(new Event(file ? 'change' : 'cancel'))
      resolve(input)
    }
    document.addEventListener('click', answer, true)
  })
}
