import { fileURLToPath } from 'node:url'
import vue from '@vitejs/plugin-vue'
import { defineConfig } from 'vite'
import { appFiles } from './build-tools/app-files.ts'

const root = fileURLToPath(new URL('.', import.meta.url))

export default defineConfig({
  root,
  // The same files work under any address, also from the desktop program's own server.
  base: './',
  plugins: [vue(), appFiles(root)],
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
  build: { target: 'chrome120', outDir: 'dist', chunkSizeWarningLimit: 1500 },
})
