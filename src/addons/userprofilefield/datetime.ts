import { defineAsyncComponent } from 'vue'
import { isPlatform } from '@ionic/vue'
import type { FieldModel } from '@/core/components/user/fields'
import type { ProfileField } from '@/core/components/user/wire'
import { dayjs } from '@/core/util/dates'
import { FieldType, isSet } from './field'

/** Whether the time of day has an input of its own, as on iOS. */
export function hasTimeInput(field: ProfileField): boolean {
  return isSet(field.param3) && isPlatform('ios')
}

/** The attributes of the date's input: `param1` and `param2` are the first and the last year. */
export function dateInputOf(field: ProfileField) {
  const hasTime = isSet(field.param3) && !hasTimeInput(field)
  const limit = (setting: ProfileField['param1'], day: string, time: string) => {
    const year = parseInt(setting ?? '', 10)
    return year ? `${year}-${day}${hasTime ? time : ''}` : undefined
  }
  return {
    type: hasTime ? 'datetime-local' : 'date',
    min: limit(field.param1, '01-01', 'T00:00:00'),
    max: limit(field.param2, '12-31', 'T23:59:59'),
  }
}

/**
 * A profile does not say whether its field has a time of day, but a bare date is stored as midnight.
 * Undefined for a date that was never set.
 */
export function formatStoredDate(value: ProfileField['value'], withTime: string) {
  if (!Number(value)) return undefined
  const date = dayjs.unix(Number(value))
  return date.format(date.isSame(date.startOf('day')) ? 'LL' : withTime)
}

export class DatetimeType extends FieldType {
  readonly type = 'datetime'
  readonly component = defineAsyncComponent(() => import('./ui/DatetimeField.vue'))

  /** The date that the user has entered, in seconds since 1970. */
  protected toValue(model: FieldModel, name: string, field: ProfileField) {
    const parts = hasTimeInput(field) ? ['date', 'time'] : ['date']
    const typed = parts.map((part) => model[`${name}_${part}`])
    // dayjs reads a bare date as local midnight; Date would take it for UTC.
    return typed.every(Boolean) ? dayjs(typed.join('T')).unix() : undefined
  }
}
