import type { Component } from 'vue'
import { resolveObject, type HandlerSource } from '@/kernel/resolve'
import type { Services } from '@/kernel/services'
import type { Field } from '../wire'
import type { FieldHandler } from './types'

// prettier-ignore
const builtInTypes = [
  'checkbox', 'date', 'file', 'latlong', 'menu', 'multimenu',
  'number', 'picture', 'radiobutton', 'text', 'textarea', 'url',
] as const

export type BuiltInType = (typeof builtInTypes)[number]

const defaultName = (type: string) => `qxa-mod-data-field-${type}`

/**
 * The field types, to which remote add-ons can add. Unlike other registries it asks no handler whether
 * it is enabled, and forgets none at a logout: a synchronisation needs them for every site.
 */
export class FieldsDelegate {
  readonly #added = new Map<string, HandlerSource<FieldHandler>>()
  readonly #handlers = new Map<string, FieldHandler>()
  readonly #components = new Map<string, Component>()

  constructor(private readonly qx: Services) {}

  /** Returns false, and keeps the first handler, when the type has one. */
  registerHandler(addon: string, type: string, handler: HandlerSource<FieldHandler>): boolean {
    const log = this.qx.$qxLog.getInstance('$qxaModDataFieldsDelegate')
    if (this.#added.has(type) || builtInTypes.some((taken) => taken === type)) {
      log.debug(`Addon '${addon}' already registered as handler for '${type}'`)
      return false
    }
    log.debug(`Registered handler '${addon}' for field plugin '${type}'`)
    this.#added.set(type, handler)
    return true
  }

  /** Offers a component, which is given `FieldProps`, under the name that a handler asks for. */
  registerComponent(name: string, component: Component) {
    if (!this.#components.has(name)) this.#components.set(name, component)
  }

  /** Makes every registered type ready. The built-in ones are loaded only now, to keep the start fast. */
  async updateHandlers(): Promise<void> {
    const { createBuiltInTypes } = await import('./built-in')
    for (const [type, [handler, component]] of Object.entries(createBuiltInTypes(this.qx))) {
      this.#handlers.set(type, handler)
      this.registerComponent(defaultName(type), component)
    }
    for (const [type, source] of this.#added) {
      if (this.isPluginSupported(type)) continue
      try {
        this.#handlers.set(type, resolveObject(this.qx, source, true) as FieldHandler)
      } catch (error) {
        this.qx.$qxLog.getInstance('$qxaModDataFieldsDelegate').error(`No field '${type}'.`, error)
      }
    }
  }

  getPluginHandler(type: string): FieldHandler | undefined {
    return this.#handlers.get(type)
  }

  isPluginSupported(type: string): boolean {
    return this.#handlers.has(type)
  }

  getDirectiveForPlugin(field: Field): string | undefined {
    const handler = this.getPluginHandler(field.type)
    return handler && (handler.getDirectiveName?.(field) ?? defaultName(field.type))
  }

  getComponent(field: Field): Component | undefined {
    return this.#components.get(this.getDirectiveForPlugin(field) ?? '')
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxaModDataFieldsDelegate: FieldsDelegate
  }
}
