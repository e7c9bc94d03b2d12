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

/** Whether an element takes keyboard input. */
export function supportsInputKeyboard(element: Element | null | undefined): boolean {
  if (element instanceof HTMLTextAreaElement) return !element.disabled
  if (!(element instanceof HTMLInputElement)) return false
  return !element.disabled && keyboardTypes.includes(element.type)
}

/** Focuses an element. Android does not open the keyboard on a programmatic focus, so this does. */
export function focusElement(qx: Services, element: HTMLElement) {
  element.focus()
  if (isPlatform('android') && supportsInputKeyboard(element)) qx.$qxApp.openKeyboard()
}

/** The editor does not work on iOS, or on Android before 4.4. */
export function isRichTextEditorSupported(): boolean {
  if (isPlatform('ios')) return false
  const version = navigator.userAgent.match(/Android (\d+(?:\.\d+)?)/)
  return !version || parseFloat(version[1]) >= 4.4
}

/** The application instances whose editor failed to load. A failed `import()` stays failed. */
const withoutEditor = new WeakSet<Services>()

/** From now on the editor counts as switched off, so that forms turn typed lines into HTML. */
export function reportRichTextEditorFailure(qx: Services): void {
  withoutEditor.add(qx)
}

export async function isRichTextEditorEnabled(qx: Services): Promise<boolean> {
  if (withoutEditor.has(qx)) return false
  return isRichTextEditorSupported() && qx.$qxConfig.getSteady(qxCoreSettingsRichTextEditor, true)
}
