import type { Plugin } from 'vite'

const entryScript = /<script type="module" crossorigin src="([^"]+)"><\/script>/

/**
 * Starts the entry by `import()`, which does not hold back the page's load event as a script element
 * does. Playwright hands the window to the desktop program only after that event, so the program now
 * prepares the window while the bundle is being parsed.
 */
export function earlyLoadEvent(): Plugin {
  return {
    name: 'early-load-event',
    apply: 'build',
    transformIndexHtml: {
      order: 'post',
      handler(html, { path }) {
        if (path !== '/index.html') return
        if (!entryScript.test(html)) throw new Error('index.html has no entry script.')
        return html.replace(
          entryScript,
          '<link rel="modulepreload" crossorigin href="$1">\n' +
            '    <script type="module">import("$1").catch(reportError)</script>',
        )
      },
    },
  }
}
