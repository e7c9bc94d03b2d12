import { playwright } from '@vitest/browser-playwright'
import { defineConfig, mergeConfig } from 'vitest/config'
import { findBrowser } from './scripts/browser.mjs'
import viteConfig from './vite.config.ts'

const fakeCamera = ['--use-fake-device-for-media-stream', '--use-fake-ui-for-media-stream']

export default mergeConfig(
  viteConfig,
  defineConfig({
    test: {
      globalSetup: ['practice-site/testing/global-setup.ts'],
      silent: 'passed-only',
      // The defaults are too short on a loaded machine.
      testTimeout: 45_000,
      hookTimeout: 45_000,
      expect: { poll: { timeout: 10_000 } },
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
              provider: playwright({
                launchOptions: { executablePath: findBrowser(), args: fakeCamera },
              }),
              instances: [{ browser: 'chromium' }],
            },
          },
        },
        {
          extends: true,
          test: {
            name: 'node',
            environment: 'node',
            include: ['{desktop,practice-site,scripts,build-tools,tour}/**/*.test.ts'],
          },
        },
      ],
    },
  }),
)
