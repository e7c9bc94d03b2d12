import { parseArgs } from 'node:util'
import { playwright } from '@vitest/browser-playwright'
import { defineConfig, mergeConfig } from 'vitest/config'
import { findBrowser, testSwitches } from './scripts/browser.mjs'
import { testBundle } from './build-tools/test-bundle.ts'
import { waitLimit } from './src/testing/limits.ts'
import viteConfig from './vite.config.ts'

// Vitest does not hand --maxWorkers on to a browser project.
const { maxWorkers } = parseArgs({
  strict: false,
  options: { maxWorkers: { type: 'string' } },
}).values

// The language of Node's Intl, and on Linux of the browsers: tests compare English texts and dates.
Object.assign(process.env, { LC_ALL: 'C.UTF-8', LANGUAGE: 'en_US' })

export default mergeConfig(
  viteConfig,
  defineConfig({
    test: {
      globalSetup: ['practice-site/testing/global-setup.ts'],
      silent: 'passed-only',
      // They only end what hangs: a busy machine takes ten times as long.
      testTimeout: 300_000,
      hookTimeout: 300_000,
      expect: { poll: { timeout: waitLimit } },
      projects: [
        {
          extends: true,
          plugins: [testBundle(['/src/modules.ts', '/src/application.ts'])],
          test: {
            name: 'page',
            maxWorkers: Number(maxWorkers) || undefined,
            include: ['src/**/*.test.ts'],
            setupFiles: [
              'src/testing/clean-storage.ts',
              'src/testing/debug-log.ts',
              'src/testing/online.ts',
              'src/testing/wait-timeout.ts',
            ],
            browser: {
              enabled: true,
              headless: true,
              screenshotFailures: false,
              connectTimeout: 300_000,
              provider: playwright({
                // Without it, a click on something that never comes ends only with the test's own limit.
                actionTimeout: 60_000,
                launchOptions: { executablePath: findBrowser(), args: testSwitches },
                contextOptions: { locale: 'en-US' },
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
            setupFiles: ['src/testing/wait-timeout.ts'],
            include: ['{desktop,practice-site,scripts,build-tools,tour}/**/*.test.ts'],
          },
        },
      ],
    },
  }),
)
