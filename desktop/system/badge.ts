import type { Launch } from './programs.ts'

/** Sets the icon's badge through the Unity launcher's D-Bus API, which only Linux docks have. */
export async function setBadge(launch: Launch, appId: string, count: number): Promise<boolean> {
  if (process.platform !== 'linux') return false
  const values = `{'count': <int64 ${count}>, 'count-visible': <${count > 0}>}`
  const signal = ['--signal', 'com.canonical.Unity.LauncherEntry.Update']
  const path = ['--object-path', '/com/canonical/unity/launcherentry']
  return launch(
    'gdbus',
    'emit',
    '--session',
    ...path,
    ...signal,
    `application://${appId}.desktop`,
    values,
  )
}
