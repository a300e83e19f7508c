import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { type Browser, chromium } from 'playwright-core'
import { build, type PreviewServer, preview } from 'vite'
import { afterAll, beforeAll, expect, inject, it } from 'vitest'
import { findBrowser } from '../scripts/browser.mjs'

const configFile = fileURLToPath(new URL('../vite.config.ts', import.meta.url))
const outDir = mkdtempSync(join(tmpdir(), 'built-'))
let server: PreviewServer
let browser: Browser

beforeAll(async () => {
  process.env['SERVICES_URL'] = inject('services')
  await build({ configFile, logLevel: 'error', build: { outDir, emptyOutDir: true, sourcemap: false } })
  server = await preview({ configFile, build: { outDir }, preview: { port: 0, open: false } })
  browser = await chromium.launch({ executablePath: findBrowser() })
})

afterAll(async () => {
  await browser?.close()
  await server?.close()
  rmSync(outDir, { recursive: true, force: true })
})

function write(file: string, text: string): void {
  mkdirSync(join(outDir, file, '..'), { recursive: true })
  writeFileSync(join(outDir, file), text)
}

it('runs a widget folder that was copied into the built application, on the same classes', async () => {
  const properties = { hasLocale: false, hasUIFile: false, hasConfig: false, hasSettingPage: false }
  const manifest = { name: 'Outside', '2D': true, version: '1.0', label: 'Outside', properties }
  write('widgets/Outside/manifest.json', JSON.stringify(manifest))
  write('widgets/Outside/css/style.css', '.outside { color: rgb(1, 2, 3) }')
  write('widgets/Outside/names.js', `export const greeting = 'Hello from outside'`)
  write(
    'widgets/Outside/Widget.js',
    `import BaseWidget from 'kesto/BaseWidget'
     import CorvaneMap from 'corvane/map'
     import { greeting } from './names.js'

     export default class Widget extends BaseWidget {
       static baseClass = 'outside'
       startup() {
         super.startup()
         this.domNode.textContent = greeting + ', ' + (this.map instanceof CorvaneMap)
       }
     }`,
  )
  const config = JSON.parse(readFileSync(join(outDir, 'config.json'), 'utf8'))
  config.widgetOnScreen.widgets = [
    { id: 'outside', uri: 'widgets/Outside/Widget', position: { left: 9, top: 9 } },
  ]
  write('configs/outside.json', JSON.stringify(config))

  const page = await browser.newPage()
  await page.goto(`${server.resolvedUrls!.local[0]}?config=configs/outside.json`)
  // A widget in a panel stands behind its icon.
  await page.getByRole('button', { name: 'Outside' }).click()
  const widget = page.locator('.outside')
  await expect.poll(() => widget.textContent()).toBe('Hello from outside, true')
  expect(await widget.evaluate((element) => getComputedStyle(element).color)).toBe('rgb(1, 2, 3)')
})
