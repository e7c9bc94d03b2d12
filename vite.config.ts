import { fileURLToPath } from 'node:url'
import vue from '@vitejs/plugin-vue'
import { defineConfig } from 'vite'
import { appFiles } from './build-tools/app-files.ts'
import { offeredModules } from './build-tools/offered-modules.ts'
import { pageCopy } from './build-tools/page-copy.ts'

const root = fileURLToPath(new URL('.', import.meta.url))

/** What the add-ons that sites bring can import. */
const offered = {
  vue: 'src/core/remote-addons/offered/vue.ts',
  'kelvra-client': 'src/core/remote-addons/offered/client.ts',
}

export default defineConfig({
  root,
  // The same files work under any address, also from the desktop program's own server.
  base: './',
  plugins: [vue(), appFiles(root), offeredModules(root, offered), pageCopy(root)],
  resolve: { alias: { '@': `${root}src` } },
  // Found late, a package would have the page load anew in the middle of a test.
  optimizeDeps: {
    include: [
      '@ionic/vue',
      'dayjs',
      'dayjs/plugin/duration',
      'dayjs/plugin/localizedFormat',
      'dayjs/plugin/relativeTime',
      'dompurify',
      'fflate',
      'idb',
      'ionicons/icons',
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
      treeshake: { moduleSideEffects: [{ test: /@ionic\/core\/components/, sideEffects: false }] },
    },
  },
})
