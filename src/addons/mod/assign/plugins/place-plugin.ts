/*
 * Gathers from a registry and the assignment what is needed to show one plug-in: the `host` for
 * its component, the component itself, and whether its type is supported.
 */
import { qxaModAssignComponent } from '../constants'
import type { PluginHandler, PluginHost, PluginRegistry } from './plugin-registry'
import { getPluginConfig } from './plugins'
import type { Assignment, Plugin, Submission } from '../wire'

export interface ContainerProps {
  assign: Assignment
  submission: Partial<Submission>
  plugin: Plugin
  edit?: boolean
}

/** Chooses the component for a plug-in, once. A plug-in without a name has no `host`, and is not shown. */
export function placePlugin<Owner>(
  registry: PluginRegistry<Owner, PluginHandler<Owner>>,
  { assign, submission, plugin, edit = false }: ContainerProps,
) {
  const name = registry.getPluginName(plugin)
  // False or undefined when no handler names a component. `component` is then undefined, as it
  // also is for a name that is not in `components`, while `host` can still be set.
  const directive = registry.getDirectiveForPlugin(plugin, edit)
  const configs = getPluginConfig(assign, registry.subtype, plugin.type)
  const host: PluginHost | undefined = name
    ? {
        assign,
        submission,
        plugin: { ...plugin, name },
        configs,
        assignComponent: qxaModAssignComponent,
        edit,
      }
    : undefined
  return {
    host,
    component: directive ? registry.components.get(directive) : undefined,
    isSupported: registry.isPluginSupported(plugin.type),
  }
}
