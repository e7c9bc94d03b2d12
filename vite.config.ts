import { fileURLToPath } from 'node:url'
import vue from '@vitejs/plugin-vue'
import { defineConfig } from 'vite'
import { answerShapes } from './build-tools/answer-shapes.ts'
import { appFiles } from './build-tools/app-files.ts'
import { arrivingTexts } from './build-tools/arriving-texts.ts'
import { contentScripts } from './build-tools/content-scripts.ts'
import { contentSecurityPolicy } from './build-tools/content-security-policy.ts'
import { eagerCompilation } from './build-tools/eager-compilation.ts'
import { earlyLoadEvent } from './build-tools/early-load-event.ts'
import { notices } from './build-tools/notices.ts'
import { offeredModules } from './build-tools/offered-modules.ts'
import { pageCopy } from './build-tools/page-copy.ts'

const root = fileURLToPath(new URL('.', import.meta.url))

/** What the add-ons that sites bring can import. */
const offered = {
  vue: 'src/offered/vue.ts',
  'kelvra-client': 'src/offered/client.ts',
}

export default defineConfig({
  root,
  // The same files work under any address, also from the desktop program's own server.
  base: './',
  plugins: [
    vue(),
    answerShapes(root),
    appFiles(root),
    arrivingTexts(root),
    offeredModules(root, offered),
    contentScripts(root, {
      'qx-content/folder.js': 'src/core/ui/frames/folder.ts',
      'qx-content/scorm.js': 'src/addons/mod/scorm/frame/wrapper.ts',
    }),
    eagerCompilation(['framework', 'kit', 'home']),
    earlyLoadEvent(),
    contentSecurityPolicy(),
    notices(root, 'third-party-notices.txt', { '@ionic/vue': '@ionic/core' }),
    pageCopy(root),
  ],
  resolve: { alias: { '@': `${root}src` } },
  // Found late, a package would have the page load anew in the middle of a test.
  optimizeDeps: {
    include: [
      '@ionic/vue',
      'chart.js',
      'dayjs',
      'dayjs/plugin/duration',
      'dayjs/plugin/localizedFormat',
      'dayjs/plugin/relativeTime',
      'dompurify',
      'fflate',
      'idb',
      'ionicons/icons',
      'jodit/esm/core/dom/index.js',
      'jodit/esm/jodit.js',
      'jodit/esm/plugins/backspace/backspace.js',
      'jodit/esm/plugins/bold/bold.js',
      'jodit/esm/plugins/delete/delete.js',
      'jodit/esm/plugins/enter/enter.js',
      'jodit/esm/plugins/format-block/format-block.js',
      'jodit/esm/plugins/hotkeys/hotkeys.js',
      'jodit/esm/plugins/ordered-list/ordered-list.js',
      'jodit/esm/plugins/redo-undo/redo-undo.js',
      'jodit/esm/plugins/wrap-nodes/wrap-nodes.js',
      'js-md5',
      'vue',
    ],
  },
  build: {
    target: 'chrome120',
    outDir: 'dist',
    chunkSizeWarningLimit: 1500,
    rolldownOptions: {
      // Else every component of the library is part of the page, whether or not a screen shows it.
      treeshake: {
        moduleSideEffects: [{ test: /@ionic[\\/]core[\\/]components/, sideEffects: false }],
      },
      output: {
        codeSplitting: {
          // Without groups, start-up makes a hundred requests, most of them for a few hundred bytes.
          groups: [
            // One style sheet, so that the theme comes before the components' rules.
            { name: 'styles', tags: ['$initial'], test: /\.css$/ },
            // The first load is five chunks of a similar size, which the browser parses in parallel.
            { name: 'framework', tags: ['$initial'], test: /node_modules[\\/]@?vue[\\/]/ },
            { name: 'libraries', tags: ['$initial'], test: /node_modules/ },
            { name: 'core', tags: ['$initial'], test: /src[\\/](kernel|core)[\\/](?!components)/ },
            { name: 'components', tags: ['$initial'], test: /src[\\/]core[\\/]/ },
            // Not the entry: the gallery's top-level await waits for screens that import this chunk.
            {
              name: 'application',
              tags: ['$initial'],
              test: (id) => !/(main\.ts|\.html)/.test(id),
            },
            { name: 'kit', test: /src[\\/]core[\\/]ui[\\/]|@ionic[\\/]/, minShareCount: 4 },
            // What Ionic imports lazily, but on every start.
            { name: 'ionic', test: /@ionic[\\/]/ },
            // A signed-in user's first screen. It is fetched while the session is restored.
            {
              name: 'home',
              test: /(sidemenu[\\/]screens[\\/]frame|myoverview[\\/]screens[\\/]index)\.vue/,
            },
            // The service worker precaches every file, and Day.js has more than 140 locales.
            {
              debugName: 'locales',
              name: (id) => id.match(/dayjs[\\/]esm[\\/]locale[\\/](\w)/)?.[1].concat('-locales'),
            },
          ],
        },
      },
    },
  },
})
