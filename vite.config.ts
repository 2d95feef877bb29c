import tailwindcss from '@tailwindcss/vite'
import { playwright } from '@vitest/browser-playwright'
import { defineConfig } from 'vitest/config'
import { defaultSettings } from '#core-model/settings/settings'
import { firstFrame } from './scripts/first-frame.ts'
import { licenses } from './scripts/licenses.ts'

/** Only a failing test waits this long; a loaded machine can be twenty times as slow as a quiet one. */
const expect = { poll: { timeout: 40_000 } }

function languageFile(id: string): string | null {
  const [, language, namespace] = /i18n[\\/]([\w-]+)[\\/](\w+)\.json$/.exec(id) ?? []
  return language ? (/^(common|forms|hosts)$/.test(namespace!) ? `${language}-frame` : language) : null
}

export default defineConfig({
  root: 'app/renderer',
  plugins: [tailwindcss(), licenses(), firstFrame()],
  // Worked out here, so that a window does not build the whole schema of the settings before it first draws.
  define: { DEFAULT_SETTINGS: JSON.stringify(defaultSettings()) },
  build: {
    outDir: '../../dist/renderer',
    emptyOutDir: true,
    // The page's content policy takes fonts as files only.
    assetsInlineLimit: 0,
    // Nothing crosses a network.
    chunkSizeWarningLimit: 2000,
    rolldownOptions: {
      // The libraries mark their modules for rendering on a server, which means nothing here.
      checks: { moduleLevelDirective: false },
      // What the first paint needs comes as three files. They are parsed side by side, which saves more than their round
      // trips to the main process cost; dozens of small ones would not.
      output: {
        codeSplitting: {
          groups: [
            { name: 'react', tags: ['$initial'], test: /node_modules[\\/](react|react-dom|scheduler)[\\/]/ },
            { name: 'libraries', tags: ['$initial'], test: /node_modules/ },
            { name: 'frame', tags: ['$initial'] },
            // Every language is one file, loaded after the first frame; for that, all but English have another.
            { debugName: 'languages', name: (id) => languageFile(id) },
          ],
        },
      },
    },
  },
  test: {
    root: '.',
    // Many tests cause faults on purpose, and their log lines would bury a real one.
    silent: 'passed-only',
    // A test file brings its own browser, core or servers. With a worker on every core, and the projects side by side,
    // they starved each other past their time limits.
    maxWorkers: '50%',
    projects: [
      {
        test: {
          name: 'node',
          include: ['**/*.test.ts'],
          exclude: ['**/node_modules', 'test/journeys/*.test.ts'],
          isolate: false,
          globalSetup: 'test/system/home.ts',
          testTimeout: 120_000,
          hookTimeout: 120_000,
          expect,
        },
      },
      // The application as a whole. Its page is built once, so that no test has it rebuilt under its window.
      {
        test: {
          name: 'application',
          include: ['test/journeys/*.test.ts'],
          globalSetup: 'test/application/build-page.ts',
          sequence: { groupOrder: 2 },
          testTimeout: 240_000,
          hookTimeout: 240_000,
          expect,
        },
      },
      {
        extends: true,
        // With an older cache, a library that is imported for the first time reloads the page under the running tests.
        optimizeDeps: { force: true },
        test: {
          name: 'window',
          include: ['**/*.test.tsx'],
          sequence: { groupOrder: 1 },
          testTimeout: 120_000,
          expect,
          setupFiles: 'app/renderer/i18n/catalogues.ts',
          browser: {
            enabled: true,
            headless: true,
            provider: playwright({ launchOptions: { executablePath: '/usr/bin/chromium' } }),
            instances: [{ browser: 'chromium' }],
          },
        },
      },
    ],
  },
})
