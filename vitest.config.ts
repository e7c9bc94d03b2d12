import { playwright } from '@vitest/browser-playwright'
import { defineConfig, mergeConfig } from 'vitest/config'
import { findBrowser } from './scripts/browser.mjs'
import viteConfig from './vite.config.ts'

export default mergeConfig(
  viteConfig,
  defineConfig({
    test: {
      globalSetup: ['practice-site/testing/global-setup.ts'],
      silent: 'passed-only',
      projects: [
        {
          extends: true,
          test: {
            name: 'page',
            include: ['src/**/*.test.ts'],
            setupFiles: [
              'src/testing/clean-storage.ts',
              'src/testing/online.ts',
              'src/testing/wait-timeout.ts',
            ],
            browser: {
              enabled: true,
              headless: true,
              screenshotFailures: false,
              provider: playwright({ launchOptions: { executablePath: findBrowser() } }),
              instances: [{ browser: 'chromium' }],
            },
          },
        },
        {
          extends: true,
          test: {
            name: 'node',
            environment: 'node',
            include: ['{desktop,practice-site,scripts,build-tools}/**/*.test.ts'],
          },
        },
      ],
    },
  }),
)
