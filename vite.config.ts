import { fileURLToPath } from 'node:url'
import { playwright } from '@vitest/browser-playwright'
import { normalizePath } from 'vite'
import { defineConfig } from 'vitest/config'
import cachedModules from './build/cachedModules.ts'
import compressedFiles from './build/compressedFiles.ts'
import directImports from './build/directImports.ts'
import helpPages from './build/helpPages.ts'
import importRetries from './build/importRetries.ts'
import licensesFile from './build/licenses.ts'
import missingModules from './build/missingModules.ts'
import moduleGroups from './build/moduleGroups.ts'
import plainFiles from './build/plainFiles.ts'
import publishedModules from './build/publishedModules.ts'
import reloadPage from './build/reloadPage.ts'
import scriptPolicy from './build/scriptPolicy.ts'
import standalonePage from './build/standalonePage.ts'
import startPreloads from './build/startPreloads.ts'
import stylesMarker from './build/stylesMarker.ts'
import translations from './build/translations.ts'
import userFiles from './build/userFiles.ts'
import widgetManifests from './build/widgetManifests.ts'
import { findBrowser } from './scripts/browser.mjs'
import SlowestFirst from './tests/slowestFirst.ts'

/** With slashes on Windows, too, like the module names in the build. */
const app = normalizePath(fileURLToPath(new URL('./app/', import.meta.url)))
const rules = fileURLToPath(new URL('./rules/', import.meta.url))

/**
 * The folders that the development server can deliver. Other pages on this machine can send it requests, too, so it
 * mustn't deliver `data`, which is next to these folders.
 */
const allowedFolders = ['app', 'rules', 'node_modules', 'tests'].map((name) =>
  fileURLToPath(new URL(name, import.meta.url)),
)

/** The paths that are forwarded to the services. */
const servicePaths =
  '^/((portal|server|demo|files|switch|orlune|REST)(/|$)|builder(/(widgets|themes|configs).json|$))'

/** Long timeouts, because a busy machine is no reason to fail. */
const timeouts = { testTimeout: 120_000, hookTimeout: 120_000, expect: { poll: { timeout: 40_000 } } }

/** Whether the tests run only once, so that files don't change in the meantime. */
const runsOnce = process.argv[2] === 'run'

/** Hides how long the build's plugins take. This doesn't help users who start the application. */
const withoutTimings = { checks: { pluginTimings: false } }

export default defineConfig({
  root: app,
  base: './',
  // If a file doesn't exist, don't return the start page instead.
  appType: 'mpa',
  cacheDir: fileURLToPath(new URL('./node_modules/.vite/', import.meta.url)),
  resolve: {
    alias: [
      { find: /^(toolkit|corvane|kesto|themes|widgets|libs)\//, replacement: `${app}$1/` },
      { find: /^rules\//, replacement: rules },
    ],
  },
  plugins: [
    missingModules(app),
    plainFiles(app),
    widgetManifests(app),
    helpPages(app),
    translations(app),
    publishedModules(app),
    moduleGroups(app),
    importRetries(app),
    directImports(),
    startPreloads(),
    standalonePage(app, 'kovrin_2017_03_18-22_16_19_735197/index.html'),
    stylesMarker(),
    scriptPolicy(),
    compressedFiles(),
    licensesFile(),
    userFiles(),
    reloadPage(app),
    // Always include this plugin. Otherwise, the packages would be bundled again each time it is added or removed.
    cachedModules(runsOnce),
  ],
  // Workers share modules that load on demand, which requires this format.
  worker: { format: 'es', rolldownOptions: withoutTimings },
  server: {
    fs: { allow: allowedFolders },
    watch: runsOnce ? null : undefined,
    // Tests start their own services at another URL.
    proxy: process.env.VITEST ? {} : { [servicePaths]: services() },
  },
  build: {
    outDir: '../dist',
    target: 'es2022',
    sourcemap: true,
    // `importWithFiles` also loads scripts that import no others.
    modulePreload: {
      polyfill: false,
      resolveDependencies: (file, imports) => (imports.length ? imports : [file]),
    },
    rolldownOptions: withoutTimings,
  },
  test: {
    // Hide the output of tests that pass, because it is expected.
    silent: 'passed-only',
    sequence: { sequencer: SlowestFirst },
    // The first page waits until the packages are bundled, which takes a while on a busy machine.
    browser: { connectTimeout: 300_000 },
    projects: [
      {
        extends: true,
        test: {
          name: 'app',
          include: ['**/*.test.ts'],
          globalSetup: ['../tests/services.ts'],
          setupFiles: ['../tests/browserSetup.ts'],
          ...timeouts,
          browser: {
            enabled: true,
            headless: true,
            screenshotFailures: false,
            provider: playwright({
              launchOptions: { executablePath: findBrowser() },
              // Far from UTC, and with days of 23 and 25 hours.
              contextOptions: { timezoneId: 'America/New_York' },
            }),
            instances: [{ browser: 'chromium', viewport: { width: 1280, height: 800 } }],
          },
        },
      },
      { test: { name: 'rules', root: rules, include: ['**/*.test.ts'] } },
      {
        test: {
          name: 'services',
          root: fileURLToPath(new URL('./services/', import.meta.url)),
          include: ['**/*.test.ts'],
          // Skip tests of the embedded database, and those that need no database: they say nothing about a server.
          exclude: process.env.DATABASE_URL
            ? [
                '**/{Calculator,EmbeddedDatabase,powerCut,prepare,room}.test.ts',
                '**/{geocode,routes,thread,turns,vectorTiles,weather}/**',
                '**/lockFolder.test.ts',
              ]
            : [],
          globalSetup: ['../tests/services.ts'],
          ...timeouts,
        },
      },
      {
        test: {
          name: 'page',
          root: fileURLToPath(new URL('./tests/', import.meta.url)),
          include: ['**/*.test.ts'],
          globalSetup: ['./builtApplication.ts', './services.ts'],
          ...timeouts,
          // Run these last. Each file has its own browser, and more of them would only wait for the processors.
          sequence: { groupOrder: 1 },
          maxWorkers: 4,
        },
      },
    ],
  },
})

/** In development, Vite serves the page, and the services respond at their own port. */
function services() {
  return { target: process.env.SERVICES_URL ?? 'http://localhost:8081', ws: true }
}
