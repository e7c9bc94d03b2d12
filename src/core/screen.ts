import { isPlatform } from '@ionic/vue'
import type { Services } from '@/kernel/services'
import { qxCoreEventKeyboardHide, qxCoreEventKeyboardShow, type KeyboardShown } from './events'

/** Tracks the window width and the on-screen keyboard. */
export function watchScreen({ $qxApp: app, $qxEvents: events }: Services) {
  // Sites' style sheets select wide layouts by this class.
  const updateClass = () => document.body.classList.toggle('tablet', app.isTablet())
  updateClass()
  addEventListener('resize', updateClass)

  // Ionic detects the keyboard on both Android and iOS.
  addEventListener('ionKeyboardDidShow', (event) => {
    events.trigger(qxCoreEventKeyboardShow, event as KeyboardShown)
    if (isPlatform('ios')) revealFocusedField()
  })
  addEventListener('ionKeyboardDidHide', (event) => {
    events.trigger(qxCoreEventKeyboardHide, event)
    if (isPlatform('ios')) dispatchEvent(new Event('resize'))
  })
}

/** On iOS the keyboard fires no resize event and can cover the focused field. */
function revealFocusedField() {
  dispatchEvent(new Event('resize'))
  const field = document.activeElement
  if (!field || field === document.body || field.closest('ion-footer')) return
  const { top, bottom } = field.getBoundingClientRect()
  const isVisible = top >= 0 && bottom <= (visualViewport?.height ?? innerHeight)
  if (!isVisible) field.scrollIntoView({ block: 'center' })
}
