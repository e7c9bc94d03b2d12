import { isPlatform } from '@ionic/vue'
import type { Directive } from 'vue'

/** Phones of one make cut long options off unless the list has a group. */
export const vQxIosSelectFix: Directive<HTMLSelectElement> = {
  mounted: addGroup,
  updated: addGroup,
}

function addGroup(list: HTMLSelectElement) {
  if (!isPlatform('ios') || list.querySelector('optgroup')) return
  const group = document.createElement('optgroup')
  group.label = ''
  list.append(group)
}
