import { playwright } from '@vitest/browser-playwright';
import { defineConfig } from 'vitest/config';
import { findBrowser } from './scripts/browser.mjs';

/** Far beyond what any test takes, so that only one that hangs ends by it, on a busy machine too. */
const testTimeout = 30_000;

/**
 * Three kinds of test: `*.test.ts` runs in Node, `*.page.test.ts` in a real Chromium,
 * and `test/*.app.test.ts` starts the whole built application.
 */
export default defineConfig({
  test: {
    projects: [
      {
        test: {
          name: 'node',
          environment: 'node',
          include: ['{app,peers,scripts,test}/**/*.test.ts'],
          exclude: ['**/*.page.test.ts', '**/*.app.test.ts'],
          testTimeout,
        },
      },
      {
        // Loaded in the middle of a test; packed only then, it would make the page start again.
        optimizeDeps: { include: ['mvdan-sh'] },
        test: {
          name: 'page',
          include: ['app/src/**/*.page.test.ts'],
          testTimeout,
          browser: {
            enabled: true,
            headless: true,
            screenshotFailures: false,
            provider: playwright({ launchOptions: { executablePath: findBrowser() ?? 'chromium' } }),
            instances: [{ browser: 'chromium', viewport: { width: 1200, height: 800 } }],
          },
        },
      },
      {
        test: {
          name: 'app',
          environment: 'node',
          include: ['test/**/*.app.test.ts'],
          testTimeout: 60_000,
          hookTimeout: 60_000,
          fileParallelism: false,
          // Last, when the others no longer take its time.
          sequence: { groupOrder: 1 },
        },
      },
    ],
  },
});
