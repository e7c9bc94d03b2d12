import type { Component } from 'vue'
import type { HandlerSource } from '@/kernel/resolve'
import type { ContentFile } from '@/core/filepool'
import { HandlerRegistry, type Handler } from '@/core/sites/handler-registry'
import { completeAll, settleAll } from '@/core/util/promises'
import type { Assignment, Plugin, PluginSubtype, Submission } from '../wire'

export type Awaitable<T> = T | Promise<T>

/** What the component of a plug-in gets as its prop `host`. It is reactive, and shared with the screen. */
export interface PluginHost {
  assign: Assignment
  submission: Partial<Submission>
  /** The plug-in, with its name for display. */
  plugin: Plugin & { name: string }
  configs: Record<string, string | undefined>
  assignComponent: string
  edit: boolean
}

/** `Owner` is what holds the plug-in: a submission, or for feedback the whole status. */
export interface PluginHandler<Owner> extends Handler {
  isEnabledForEdit?(): Awaitable<boolean>
  getPluginName?(plugin: Plugin): string
  /** Which of the registry's `components` shows the plug-in. If none does, its text and files are shown. */
  getDirectiveName?(plugin: Plugin, edit: boolean): string | false
  getPluginFiles?(
    assign: Assignment,
    owner: Owner,
    plugin: Plugin,
    siteId: string,
  ): Awaitable<ContentFile[]>
  prefetch?(assign: Assignment, owner: Owner, plugin: Plugin, siteId: string): Awaitable<unknown>
}

/**
 * Handlers by plug-in type. Screens use those that the current site has enabled. Downloads and
 * synchronisations run for any site, and so use all that are registered.
 */
export abstract class PluginRegistry<
  Owner,
  H extends PluginHandler<Owner>,
> extends HandlerRegistry<H> {
  abstract readonly subtype: PluginSubtype
  /** The start of the language keys of the plug-ins' names. The type and ".pluginname" follow. */
  protected abstract readonly keyPrefix: string
  /** The components that show plug-ins, by name. Remote add-ons add theirs. */
  readonly components = new Map<string, Component>()

  registerHandler(_addon: string, pluginType: string, handler: HandlerSource<H>): boolean {
    return this.register(pluginType, handler)
  }

  getPluginHandler(pluginType: string): H | undefined {
    return this.get(pluginType)
  }

  isPluginSupported(pluginType: string): boolean {
    return this.has(pluginType)
  }

  async isPluginSupportedForEdit(pluginType: string): Promise<boolean> {
    return !!(await this.get(pluginType)?.isEnabledForEdit?.())
  }

  getPluginName(plugin: Plugin): string | undefined {
    const key = `${this.keyPrefix}${plugin.type}.pluginname`
    const translated = this.qx.$qxLang.instant(key)
    return (
      this.get(plugin.type)?.getPluginName?.(plugin) ??
      (translated === key ? plugin.name : translated)
    )
  }

  getDirectiveForPlugin(plugin: Plugin, edit = false): string | false | undefined {
    return this.get(plugin.type)?.getDirectiveName?.(plugin, edit)
  }

  async getPluginFiles(
    assign: Assignment,
    owner: Owner,
    plugin: Plugin,
    siteId: string,
  ): Promise<ContentFile[]> {
    return (
      (await this.getRegistered(plugin.type)?.getPluginFiles?.(assign, owner, plugin, siteId)) ?? []
    )
  }

  async prefetch(assign: Assignment, owner: Owner, plugin: Plugin, siteId: string): Promise<void> {
    await this.getRegistered(plugin.type)?.prefetch?.(assign, owner, plugin, siteId)
  }
}

/** Whether any plug-in's input has changed. A failed test counts as a change, or input could go unsaved. */
export async function hasAnyChanged(
  plugins: Plugin[],
  test: (plugin: Plugin) => Awaitable<boolean | undefined>,
): Promise<boolean> {
  const outcomes = await settleAll(plugins.map(async (plugin) => test(plugin)))
  return outcomes.some((outcome) => outcome.status === 'rejected' || outcome.value)
}

/** Lets every plug-in add to one record. Waits for all, and then rejects if one of them has. */
export async function collectData(
  plugins: Plugin[],
  add: (plugin: Plugin, pluginData: Record<string, unknown>) => unknown,
): Promise<Record<string, unknown>> {
  const pluginData = {}
  const adding = plugins.map(async (plugin) => add(plugin, pluginData))
  await completeAll(adding)
  return pluginData
}
