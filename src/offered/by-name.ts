import type { Module } from '@/kernel/module'

const files = import.meta.glob<Record<string, unknown>>(
  ['/src/**/constants.ts', '/src/core/events.ts'],
  { eager: true },
)

/** Registers constants and the names of events, which remote add-ons look up with `$qxAddonManager.get`. */
export const offeredConstants: Module = {
  name: 'qx.core.constants',
  configure: (qx) => Object.values(files).forEach((file) => qx.$qxInjector.addValues(file)),
}
