import type { Launch } from './programs.ts'

/** Shows a number on the application's icon. Only docks of Linux take one from outside a window. */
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
