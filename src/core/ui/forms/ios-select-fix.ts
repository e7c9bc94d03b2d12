import { isPlatform } from '@ionic/vue'
import type { Directive } from 'vue'

export const vQxIosSelectFix: Directive<HTMLSelectElement> = {
  mounted: showWholeOptions,
  updated: showWholeOptions,
}

/** Phones of one make cut long options off unless the list has a group. */
export function showWholeOptions(list: HTMLSelectElement) {
  if (!isPlatform('ios') || list.querySelector('optgroup')) return
  const group = list.ownerDocument.createElement('optgroup')
  group.label = ''
  list.append(group)
}
