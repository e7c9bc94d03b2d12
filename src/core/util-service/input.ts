import { isPlatform } from '@ionic/vue'
import type { Services } from '@/kernel/services'
import { qxCoreSettingsRichTextEditor } from '@/core/settings'

const keyboardTypes = [
  'date',
  'datetime',
  'datetime-local',
  'email',
  'month',
  'number',
  'password',
  'search',
  'tel',
  'text',
  'time',
  'url',
  'week',
]

/** Whether an element is filled in with a keyboard. */
export function supportsInputKeyboard(element: Element | null | undefined): boolean {
  if (element instanceof HTMLTextAreaElement) return !element.disabled
  if (!(element instanceof HTMLInputElement)) return false
  return !element.disabled && keyboardTypes.includes(element.type)
}

/** Gives an element the focus, and opens the keyboard where the focus alone does not. */
export function focusElement(qx: Services, element: HTMLElement) {
  element.focus()
  if (isPlatform('android') && supportsInputKeyboard(element)) qx.$qxApp.openKeyboard()
}

/** Old phones cannot edit formatted text. */
export function isRichTextEditorSupported(): boolean {
  if (isPlatform('ios')) return false
  const version = navigator.userAgent.match(/Android (\d+(?:\.\d+)?)/)
  return !version || parseFloat(version[1]) >= 4.4
}

export async function isRichTextEditorEnabled(qx: Services): Promise<boolean> {
  return isRichTextEditorSupported() && qx.$qxConfig.get(qxCoreSettingsRichTextEditor, true)
}
