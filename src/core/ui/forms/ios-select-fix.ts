import { isPlatform } from '@ionic/vue'
import type { Directive } from 'vue'

export const vQxIosSelectFix: Directive<HTMLSelectElement> = {
  mounted: showWholeOptions,
  updated: showWholeOptions,
}

/** iOS truncates long options unless the select has an optgroup. */
export function showWholeOptions(list: HTMLSelectElement) {
  if (!isPlatform('ios') || list.querySelector('optgroup')) return
  const group = list.ownerDocument.createElement('optgroup')
  group.label = ''
  list.append(group)
}
