import type { Module } from '@/kernel/module'
import { EmulatorGlobalization } from './globalization'

/** Stands in for what a phone offers, on the desktop and in a plain browser. */
export const emulator: Module = {
  name: 'qx.core.emulator',
  services: {
    $qxEmulatorGlobalization: EmulatorGlobalization,
  },
}
