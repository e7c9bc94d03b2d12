import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import { escapeHTML } from '@/core/text/markup'
import type { InAppWindow } from '@/core/util-service/in-app-window'
import { within } from '@/core/util/promises'
import { deviceTime } from '@/core/util/times'
import { isValidURL } from '@/core/util/urls'
import type { LaunchParameter } from './wire'

export const launcherFile = 'lti_launcher.html'

/** Milliseconds after which the page is deleted even if its window has not reported that it was read. */
const loadTimeout = 20000

/**
 * A page that posts the parameters to the tool. Its own address must not reach the tool, hence no
 * referrer. `submit` comes from the prototype, because a parameter of that name would hide it.
 */
export function generateLauncher(url: string, parameters: LaunchParameter[]): string {
  return `<!doctype html>
<meta charset="utf-8">
<meta name="referrer" content="no-referrer">
<form name="ltiLaunchForm" action="${escapeHTML(url)}" method="post" enctype="application/x-www-form-urlencoded">
${parameters.map(toControl).join('\n')}
</form>
<script>HTMLFormElement.prototype.submit.call(document.ltiLaunchForm)</script>
`
}

function toControl({ name, value }: LaunchParameter): string {
  const kind = name === 'ext_submit' ? 'type="submit"' : `type="hidden" name="${escapeHTML(name)}"`
  return `<input ${kind} value="${escapeHTML(value)}">`
}

/** Opens a launcher page, which is deleted once read, as it holds personal data and a signature. */
export async function openLauncher(qx: Services, page: string): Promise<void> {
  const { $qxFS: files, $qxUtil: util } = qx
  const entry = await files.writeFile(launcherFile, page)
  try {
    // With the same address, a launch soon after the last one would count as a double click.
    const opened = util.openInApp(`${entry.toURL()}?${deviceTime()}`)
    opened?.addEventListener('exit', () => {
      if (qx.$qxSite.isLoggedIn()) void qx.$qxSite.noteChange('grades', 'completion', 'timeline')
    })
    if (opened) await within(loadTimeout, whenRead(opened))
  } finally {
    await files.removeFile(launcherFile).catch(ignore('delete the launcher'))
  }
}

function whenRead(opened: InAppWindow): Promise<unknown> {
  return new Promise((resolve) => {
    opened.addEventListener('loadstart', ({ url }) => {
      if (isValidURL(url) && !url.includes(launcherFile)) resolve(url)
    })
    for (const event of ['loadstop', 'loaderror', 'exit'] as const) {
      opened.addEventListener(event, resolve)
    }
  })
}
