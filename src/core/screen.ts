import { isPlatform } from '@ionic/vue'
import type { Services } from '@/kernel/services'
import { qxCoreEventKeyboardHide, qxCoreEventKeyboardShow, type KeyboardShown } from './events'

/** Keeps up with the size of the window and with the on-screen keyboard. */
export function watchScreen({ $qxApp: app, $qxEvents: events }: Services) {
  // The style sheets of sites know wide screens by it.
  const mark = () => document.body.classList.toggle('tablet', app.isTablet())
  mark()
  addEventListener('resize', mark)

  // The component library notices the keyboard on every kind of phone.
  addEventListener('ionKeyboardDidShow', (event) => {
    events.trigger(qxCoreEventKeyboardShow, event as KeyboardShown)
    if (isPlatform('ios')) makeRoom()
  })
  addEventListener('ionKeyboardDidHide', (event) => {
    events.trigger(qxCoreEventKeyboardHide, event)
    if (isPlatform('ios')) dispatchEvent(new Event('resize'))
  })
}

/** There the keyboard covers the page without a word, sometimes with the field that it writes into. */
function makeRoom() {
  dispatchEvent(new Event('resize'))
  const field = document.activeElement
  if (!field || field === document.body || field.closest('ion-footer')) return
  const { top, bottom } = field.getBoundingClientRect()
  const isInSight = top >= 0 && bottom <= (visualViewport?.height ?? innerHeight)
  if (!isInSight) field.scrollIntoView({ block: 'center' })
}
