import type { Component } from 'vue'
import type { HandlerSource } from '@/kernel/resolve'
import { HandlerRegistry, type Handler } from '@/core/sites/handler-registry'
import type { ProfileField } from './wire'

/** The values of a form, which all its fields share. */
export type FieldModel = Record<string, unknown>

/** What the site is sent for one field. */
export interface FieldData {
  type: string
  name: string
  value: unknown
}

/** What the component of a field type is given. */
export interface ProfileFieldProps {
  field: ProfileField
  /** The name of the field's value in the model. */
  modelName: string
  /** Present when the field is being edited; otherwise its value is shown. */
  model?: FieldModel
  disabled?: boolean
}

/** Shows and edits the custom profile fields of one type. */
export interface ProfileFieldHandler extends Handler {
  /** Which of the registry's `components` draws the field. */
  getDirectiveName(field: ProfileField, signup: boolean, registerAuth?: string): string
  /**
   * What to send, or nothing if there is no value. Without this method, the model's value is sent as it is.
   */
  getData?(
    field: ProfileField,
    signup: boolean,
    registerAuth: string | undefined,
    model: FieldModel,
  ): FieldData | undefined | Promise<FieldData | undefined>
}

const typeOf = (field: ProfileField) => field.type || field.datatype || ''

/** The types of custom profile fields. */
export class UserProfileFieldsDelegate extends HandlerRegistry<ProfileFieldHandler> {
  protected override readonly kind = 'user profile field handler'
  /** The components that draw fields, by name. They take `ProfileFieldProps`. Remote add-ons add theirs. */
  readonly components = new Map<string, Component>()

  /** Answers false, and keeps the first handler, when the type is taken. */
  registerHandler(
    _addon: string,
    fieldType: string,
    handler: HandlerSource<ProfileFieldHandler>,
  ): boolean {
    return this.register(fieldType, handler)
  }

  updateFieldHandlers(): Promise<true> {
    return this.updateHandlers()
  }

  /** At sign-up there is no site to enable handlers, so every registered one counts. */
  getHandlerInstance(field: ProfileField, signup = false): ProfileFieldHandler | undefined {
    return signup ? this.getRegistered(typeOf(field)) : this.get(typeOf(field))
  }

  getDirectiveForField(
    field: ProfileField,
    signup = false,
    registerAuth?: string,
  ): string | undefined {
    return this.getHandlerInstance(field, signup)?.getDirectiveName(field, signup, registerAuth)
  }

  /** The name of a field's value, in a form's model and on the wire. */
  getModelName(field: ProfileField): string {
    return `profile_field_${field.shortname}`
  }

  async getDataForField(
    field: ProfileField,
    signup: boolean,
    registerAuth: string | undefined,
    model: FieldModel,
  ): Promise<FieldData | undefined> {
    const handler = this.getHandlerInstance(field, signup)
    if (handler?.getData) return handler.getData(field, signup, registerAuth, model)
    const name = this.getModelName(field)
    const hasValue = handler && field.shortname && model[name] !== undefined
    return hasValue ? { type: typeOf(field), name, value: model[name] } : undefined
  }

  /** The data of the fields that have a value. */
  async getDataForFields(
    fields: ProfileField[],
    signup: boolean,
    registerAuth: string | undefined,
    model: FieldModel,
  ): Promise<FieldData[]> {
    const all = fields.map((field) => this.getDataForField(field, signup, registerAuth, model))
    return (await Promise.all(all)).filter((data) => data !== undefined)
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxUserProfileFieldsDelegate: UserProfileFieldsDelegate
  }
}
