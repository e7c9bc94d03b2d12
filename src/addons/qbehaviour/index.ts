import type { Module } from '@/kernel/module'
import type { ServiceClass } from '@/kernel/services'
import { ButtonBehaviour, type Behaviour } from './behaviour'
import { DeferredCbm, ImmediateCbm } from './cbm'
import { DeferredFeedback, ManualGraded } from './deferred'
import { InformationItem } from './informationitem'

function behaviour(name: string, service: string, Handler: ServiceClass<Behaviour>): Module {
  return {
    name: `qx.addons.qbehaviour_${name}`,
    services: { [service]: Handler },
    configure(qx) {
      const addon = service.replace(/^\$|Handler$/g, '')
      qx.$qxQuestionBehaviourDelegate.registerHandler(addon, name, service)
      const { components } = qx.$qxInjector.get(service) as Behaviour
      for (const [element, load] of Object.entries(components)) {
        qx.$qxQuestionComponents.register(element, load)
      }
    },
  }
}

/** The built-in question behaviours, an add-on each. */
export const questionBehaviours: Module[] = [
  behaviour('adaptive', '$qxaQbehaviourAdaptiveHandler', ButtonBehaviour),
  behaviour('adaptivenopenalty', '$qxaQbehaviourAdaptiveNoPenaltyHandler', ButtonBehaviour),
  behaviour('deferredcbm', '$qxaQbehaviourDeferredCBMHandler', DeferredCbm),
  behaviour('deferredfeedback', '$qxaQbehaviourDeferredFeedbackHandler', DeferredFeedback),
  behaviour('immediatecbm', '$qxaQbehaviourImmediateCBMHandler', ImmediateCbm),
  behaviour('immediatefeedback', '$qxaQbehaviourImmediateFeedbackHandler', ButtonBehaviour),
  behaviour('informationitem', '$qxaQbehaviourInformationItemHandler', InformationItem),
  behaviour('interactive', '$qxaQbehaviourInteractiveHandler', ButtonBehaviour),
  behaviour('interactivecountback', '$qxaQbehaviourInteractiveCountbackHandler', ButtonBehaviour),
  behaviour('manualgraded', '$qxaQbehaviourManualGradedHandler', ManualGraded),
]
