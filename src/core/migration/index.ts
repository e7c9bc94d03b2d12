import type { Module } from '@/kernel/module'
import { qxInitDelegateMaxAddonPriority } from '@/core/start'
import { coreSteps } from './core-steps'
import { mirrorSites } from './sites-file'
import { UpdateManager } from './update-manager'

/** Milliseconds after start-up before the sites file is written, so that the first screen comes first. */
const mirrorDelay = 1000

/** Converts what older versions have stored, before anything else reads it. */
export const migration: Module = {
  name: 'qx.core.migration',
  services: { $qxUpdateManager: UpdateManager },
  configure(qx) {
    for (const step of coreSteps) qx.$qxUpdateManager.registerStep(step)
    qx.$qxInitDelegate.registerProcess(
      'qxUpdateManager',
      () => qx.$qxUpdateManager.check(),
      qxInitDelegateMaxAddonPriority + 300,
      true,
    )
  },
}

/** Keeps a JSON copy of the stored accounts, without their tokens, in the application's folder. */
export const sitesFile: Module = {
  name: 'qx.core.sitesfile',
  run(qx) {
    void qx.$qxApp.ready().then(() => qx.$qxClock.after(mirrorDelay, () => mirrorSites(qx)))
  },
}
