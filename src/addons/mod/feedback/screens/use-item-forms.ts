import { useServices } from '@/kernel/vue'
import { siteTime } from '@/core/sites/time'
import { qxFormatDate } from '@/core/ui/filters'
import { getItemForm, type ItemForm } from '../item-forms'
import type { AnsweredItem } from '../pages'

/** Turns items into the forms of those that are shown, in the user's language. */
export function useItemForms() {
  const qx = useServices()
  return (items: AnsweredItem[], preview: boolean): ItemForm[] => {
    const texts = {
      notSelected: qx.$qxLang.instant('qxa.mod_feedback.not_selected'),
      formatTime: (time = siteTime(qx) * 1000) => qxFormatDate(qx, time, 'dffulldate'),
    }
    return items.flatMap((item) => getItemForm(item, preview, texts) ?? [])
  }
}
