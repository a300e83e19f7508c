import { fileURLToPath } from 'node:url'
import { playwright } from '@vitest/browser-playwright'
import { normalizePath } from 'vite'
import { defineConfig } from 'vitest/config'
import compressedFiles from './build/compressedFiles.ts'
import directImports from './build/directImports.ts'
import earlyFiles from './build/earlyFiles.ts'
import fewFiles from './build/fewFiles.ts'
import helpPages from './build/helpPages.ts'
import importsAgain from './build/importsAgain.ts'
import keptModules from './build/keptModules.ts'
import licencesFile from './build/licences.ts'
import markedStyles from './build/markedStyles.ts'
import ownFiles from './build/ownFiles.ts'
import plainFiles from './build/plainFiles.ts'
import publishedModules from './build/publishedModules.ts'
import reloadPage from './build/reloadPage.ts'
import scriptPolicy from './build/scriptPolicy.ts'
import standalonePage from './build/standalonePage.ts'
import translations from './build/translations.ts'
import widgetManifests from './build/widgetManifests.ts'
import { findBrowser } from './scripts/browser.mjs'
import SlowestFirst from './tests/slowestFirst.ts'

/** As the build names its modules: with slashes on Windows, too. */
const app = normalizePath(fileURLToPath(new URL('./app/', import.meta.url)))
const rules = fileURLToPath(new URL('./rules/', import.meta.url))

/** What the development server hands out. Other pages on this machine may ask it, too, and beside these lies `data`. */
const served = ['app', 'rules', 'node_modules', 'tests'].map((name) =>
  fileURLToPath(new URL(name, import.meta.url)),
)

/** What of the page's own address the services answer. */
const ofServices =
  '^/((portal|server|demo|files|switch|orlune|REST)(/|$)|builder(/(widgets|themes|configs).json|$))'

/** A busy machine is no reason to fail. */
const patience = { testTimeout: 120_000, hookTimeout: 120_000, expect: { poll: { timeout: 40_000 } } }

/** Nothing changes while tests run once. */
const runsOnce = process.argv[2] === 'run'

/** What takes its time in a build says nothing to those who start the application. */
const quiet = { checks: { pluginTimings: false } }

export default defineConfig({
  root: app,
  base: './',
  // A file that isn't there is no page.
  appType: 'mpa',
  cacheDir: fileURLToPath(new URL('./node_modules/.vite/', import.meta.url)),
  resolve: {
    alias: [
      { find: /^(toolkit|corvane|kesto|themes|widgets|libs)\//, replacement: `${app}$1/` },
      { find: /^rules\//, replacement: rules },
    ],
  },
  plugins: [
    plainFiles(app),
    widgetManifests(app),
    helpPages(app),
    translations(app),
    publishedModules(app),
    fewFiles(app),
    importsAgain(app),
    directImports(),
    earlyFiles(),
    standalonePage(app, 'kovrin_2017_03_18-22_16_19_735197/index.html'),
    markedStyles(),
    scriptPolicy(),
    compressedFiles(),
    licencesFile(),
    ownFiles(),
    reloadPage(app),
    // Were they missing in some runs, the packages would be put together anew at each change from one to the other.
    keptModules(runsOnce),
  ],
  // Workers share parts that are read when they are needed.
  worker: { format: 'es', rolldownOptions: quiet },
  server: {
    fs: { allow: served },
    watch: runsOnce ? null : undefined,
    // Tests bring services of their own, at another address.
    proxy: process.env.VITEST ? {} : { [ofServices]: services() },
  },
  build: {
    outDir: '../dist',
    target: 'es2022',
    sourcemap: true,
    modulePreload: { polyfill: false },
    rolldownOptions: quiet,
  },
  test: {
    // What passes has said what it was expected to say.
    silent: 'passed-only',
    sequence: { sequencer: SlowestFirst },
    // The first page waits until the packages are put together, which takes its time on a busy machine.
    browser: { connectTimeout: 300_000 },
    projects: [
      {
        extends: true,
        test: {
          name: 'app',
          include: ['**/*.test.ts'],
          globalSetup: ['../tests/services.ts'],
          setupFiles: ['../tests/patience.ts'],
          ...patience,
          browser: {
            enabled: true,
            headless: true,
            screenshotFailures: false,
            provider: playwright({
              launchOptions: { executablePath: findBrowser() },
              // Far from UTC, and with days that are longer and shorter than others.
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
          // What is about the embedded database, and what needs none, says nothing of a server.
          exclude: process.env.DATABASE_URL
            ? [
                '**/{Calculator,EmbeddedDatabase,powerCut,prepare,room}.test.ts',
                '**/{geocode,routes,thread,turns,vectorTiles,weather}/**',
                '**/lockFolder.test.ts',
              ]
            : [],
          globalSetup: ['../tests/services.ts'],
          ...patience,
        },
      },
      {
        test: {
          name: 'page',
          root: fileURLToPath(new URL('./tests/', import.meta.url)),
          include: ['**/*.test.ts'],
          globalSetup: ['./builtApplication.ts', './services.ts'],
          ...patience,
          // After all others: each file has a browser of its own, and more at once only wait for the processors.
          sequence: { groupOrder: 1 },
          maxWorkers: 4,
        },
      },
    ],
  },
})

/** In development the page comes from Vite and the services answer from their own port. */
function services() {
  return { target: process.env.SERVICES_URL ?? 'http://localhost:8081', ws: true }
}
