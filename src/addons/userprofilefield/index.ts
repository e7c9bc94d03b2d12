/*
 * Makes a module for each built-in type of profile field. A module offers its handler class as a
 * service; when configured, it takes the instance from the injector, registers it for its type,
 * and files its component under the handler's directive name, by which the component is found for
 * drawing.
 */
import type { Module } from '@/kernel/module'
import type { ServiceClass } from '@/kernel/services'
import { CheckboxType } from './checkbox'
import { DatetimeType } from './datetime'
import type { FieldType } from './field'
import { MenuType } from './menu'
import { TextType } from './text'
import { TextareaType } from './textarea'

function fieldType(type: string, service: string, Handler: ServiceClass<FieldType>): Module {
  // Drops the leading `$` and the final `Handler`: `$qxaUserProfileFieldMenuHandler` gives
  // `qxaUserProfileFieldMenu`.
  const addon = service.replace(/^\$|Handler$/g, '')
  return {
    name: `qx.addons.userprofilefield_${type}`,
    services: { [service]: Handler },
    configure({ $qxInjector: injector, $qxUserProfileFieldsDelegate: types }) {
      const handler = injector.get(service) as FieldType
      types.registerHandler(addon, type, handler)
      types.components.set(handler.getDirectiveName(), handler.component)
    },
  }
}

/** The built-in types of custom profile fields, an add-on each. */
export const userProfileFields: Module[] = [
  fieldType('checkbox', '$qxaUserProfileFieldCheckboxHandler', CheckboxType),
  fieldType('datetime', '$qxaUserProfileFieldDatetimeHandler', DatetimeType),
  fieldType('menu', '$qxaUserProfileFieldMenuHandler', MenuType),
  fieldType('text', '$qxaUserProfileFieldTextHandler', TextType),
  fieldType('textarea', '$qxaUserProfileFieldTextareaHandler', TextareaType),
]
