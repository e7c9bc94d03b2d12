import type { Module } from '@/kernel/module'
import { airnotifier } from './airnotifier'
import { MessageOutputDelegate } from './delegate'

/** The registry of message processors that have settings of their own, and its plug-ins. */
export const messageOutputs: Module[] = [
  {
    name: 'qx.addons.messageoutput',
    services: { $qxaMessageOutputDelegate: MessageOutputDelegate },
  },
  airnotifier,
]
