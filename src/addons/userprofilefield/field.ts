import { computed, type Component } from 'vue'
import type { Services } from '@/kernel/services'
import type {
  FieldData,
  FieldModel,
  ProfileFieldHandler,
  ProfileFieldProps,
} from '@/core/components/user/fields'
import type { ProfileField } from '@/core/components/user/wire'

/** What the field types share. Each only says how the form's values become the one that the site gets. */
export abstract class FieldType implements ProfileFieldHandler {
  abstract readonly type: string
  abstract readonly component: Component

  constructor(protected readonly qx: Services) {}

  /** The value that the site gets; undefined when there is nothing to send. */
  protected abstract toValue(model: FieldModel, name: string, field: ProfileField): unknown

  getDirectiveName(): string {
    return `qxa-user-profile-field-${this.type}`
  }

  async getData(
    field: ProfileField,
    _signup: boolean,
    _registerAuth: string | undefined,
    model: FieldModel,
  ): Promise<FieldData | undefined> {
    const name = this.qx.$qxUserProfileFieldsDelegate.getModelName(field)
    const value = await this.toValue(model, name, field)
    return value === undefined ? undefined : { type: this.type, name, value }
  }
}

/** Whether a field's setting is switched on. */
export function isSet(setting: unknown): boolean {
  return !!setting && setting !== '0' && setting !== 'false'
}

/** A value of the form's model, for `v-model`. What was typed earlier wins over `initial`. */
export function useFieldValue<T>(props: ProfileFieldProps, initial?: T, suffix = '') {
  const { model } = props
  const name = props.modelName + suffix
  if (model && initial !== undefined) model[name] ??= initial
  return computed({
    get: () => model?.[name] as T,
    set: (value) => model && (model[name] = value),
  })
}
