import type { Component } from 'vue'
import type { Module } from '@/kernel/module'
import type { ServiceClass, Services } from '@/kernel/services'
import type { ModuleService } from '@/core/components/contentlinks/helper'
import type { StoreSchema } from '@/core/database'
import { registerLinks, type LinkOptions } from './links'
import { componentOf, stateOf } from './names'
import { activityRow, type RowOptions } from './row'
import type { ActivitySync, SyncItem } from './sync/sync'

const syncTaskInterval = 600000

export interface ActivityDefinition extends LinkOptions, Pick<Module, 'configure' | 'run'> {
  /** The module type, such as "choice". The names of the component and the states derive from it. */
  type: string
  /**
   * Three names have a meaning: `$qxaModChoice` tells where the activity is enabled,
   * `$qxaModChoicePrefetchHandler` makes it downloadable, `$qxaModChoiceSync` gets a periodic task.
   */
  services?: Record<string, ServiceClass>
  stores?: StoreSchema[]
  /** `index` is what the course row opens. */
  screens?: Record<string, () => Promise<{ default: Component }>>
  row?: RowOptions
}

/** Makes the module of an activity: its stores, states, course row, download, links and task. */
export function defineActivity(activity: ActivityDefinition): Module {
  const { type, services = {}, stores = [], screens = {}, row } = activity
  const component = componentOf(type)
  const serviceName = `$${component}`
  const prefetchName = `$${component}PrefetchHandler`
  const syncName = `$${component}Sync`
  const isDownloadable = prefetchName in services

  function configure(qx: Services) {
    const service = () => qx.$qxInjector.get(serviceName) as ModuleService
    const isEnabled = (siteId?: string) =>
      serviceName in services ? (service().isPluginEnabled?.(siteId) ?? true) : true

    qx.$qxSitesFactory.registerStores(stores)
    for (const [key, screen] of Object.entries(screens)) {
      const name = stateOf(type, key)
      qx.$qxNavigation.states.add({ name, path: name.replace('site.', '/'), screen })
    }
    qx.$qxCourseDelegate.registerContentHandler(component, type, {
      isEnabled: () => isEnabled(),
      getController: (module, courseId, sectionId) =>
        activityRow({ qx, module, courseId, sectionId }, { ...row, isDownloadable }),
    })
    if (isDownloadable) {
      qx.$qxCoursePrefetchDelegate.registerPrefetchHandler(component, type, prefetchName)
    }
    registerLinks(qx, type, isEnabled, activity)
    activity.configure?.(qx)
  }

  function run(qx: Services) {
    if (syncName in services) {
      const sync = () => qx.$qxInjector.get(syncName) as ActivitySync<SyncItem>
      qx.$qxCronDelegate.register(component, {
        // A run for one site was started by the user, so it does not wait for the interval.
        execute: (siteId) => sync().syncAll(siteId, { ignoreInterval: !!siteId }),
        catchUp: () => sync().syncAll(undefined, { ignoreInterval: true }),
        hasWaitingWork: async (siteId) => (await sync().listWaiting(siteId)).length > 0,
        getInterval: () => syncTaskInterval,
      })
    }
    activity.run?.(qx)
  }

  return { name: `qx.addons.mod_${type}`, services, configure, run }
}
