import { existsSync } from 'node:fs';
import { playwright } from '@vitest/browser-playwright';
import { defineConfig } from 'vitest/config';

const chromium = process.env['CHROMIUM'] ?? ['/usr/bin/chromium', '/usr/bin/google-chrome'].find((path) => existsSync(path));

export default defineConfig({
  cacheDir: '.cache/vite',
  build: { outDir: 'dist', target: 'es2024' },
  test: {
    projects: [
      { test: { name: 'server', include: ['app/**/*.test.ts', 'services/**/*.test.ts'], exclude: ['**/*.page.test.ts'] } },
      {
        test: {
          name: 'page',
          include: ['app/**/*.page.test.ts'],
          browser: {
            enabled: true,
            headless: true,
            screenshotFailures: false,
            provider: playwright({ launchOptions: { executablePath: chromium } }),
            instances: [{ browser: 'chromium' }],
          },
        },
      },
      { test: { name: 'journeys', include: ['tests/**/*.test.ts'], testTimeout: 60_000, hookTimeout: 60_000 } },
    ],
  },
});
