import { playwright } from '@vitest/browser-playwright';
import { defineConfig } from 'vitest/config';
import { bareIcons } from './tools/bare-icons.ts';
import { chromium, findProgram } from './tools/programs.ts';
import { secondHalfNames } from './tools/second-half-names.ts';

/** Long enough for a machine that does much else; a test that passes never takes so long. */
const testTimeout = 180_000;
const patient = { testTimeout, hookTimeout: testTimeout, expect: { poll: { timeout: 60_000 } }, setupFiles: 'tests/kit/patience.ts' };
/** They run the app as it is built, as the journeys do. */
const ofTheShell = ['app/desktop/{main,shut-down,start-shell}.test.ts'];
/** They keep every core busy, so they run when the others are done. */
const heavy = ['tests/writes.test.ts', 'tests/guide.test.ts', 'tests/chaos/*.test.ts'];

export default defineConfig({
  plugins: [secondHalfNames(import.meta.dirname), bareIcons],
  cacheDir: '.cache/vite',
  build: { outDir: 'dist', target: 'es2024' },
  test: {
    projects: [
      {
        test: {
          name: 'server',
          include: ['app/**/*.test.ts', 'services/**/*.test.ts', 'tools/**/*.test.ts'],
          exclude: ['**/*.page.test.ts', ...ofTheShell],
          // To load the whole app again for each file takes longer than the tests do.
          isolate: false,
          experimental: { viteModuleRunner: false, nodeLoader: false },
          ...patient,
        },
      },
      {
        // Found in the middle of a run, a package would load every open page again.
        optimizeDeps: { include: ['axe-core', 'dompurify', 'fflate', 'markdown-it', 'pdfjs-dist', 'qrcode-generator', 'tldts'] },
        test: {
          name: 'page',
          include: ['app/**/*.page.test.ts'],
          ...patient,
          setupFiles: [patient.setupFiles, 'tests/kit/fresh-page.ts'],
          browser: {
            enabled: true,
            headless: true,
            screenshotFailures: false,
            provider: playwright({ launchOptions: { executablePath: findProgram(chromium) } }),
            instances: [{ browser: 'chromium' }],
          },
        },
      },
      {
        test: {
          name: 'journeys',
          include: ['tests/**/*.test.ts', ...ofTheShell],
          exclude: heavy,
          // After the page's tests: side by side, the two would start twice as many browsers as there are cores.
          sequence: { groupOrder: 1 },
          globalSetup: 'tests/kit/build.ts',
          ...patient,
          testTimeout: 2 * testTimeout,
        },
      },
      {
        test: {
          name: 'load',
          include: heavy,
          globalSetup: 'tests/kit/build.ts',
          sequence: { groupOrder: 2 },
          ...patient,
          testTimeout: 4 * testTimeout,
        },
      },
    ],
  },
});
