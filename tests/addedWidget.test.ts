import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { type Browser, chromium } from 'playwright-core'
import { build, type PreviewServer, preview } from 'vite'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { findBrowser } from '../scripts/browser.mjs'

const configFile = fileURLToPath(new URL('../vite.config.ts', import.meta.url))
const outDir = mkdtempSync(join(tmpdir(), 'built-'))
let server: PreviewServer
let browser: Browser

beforeAll(async () => {
  await build({ configFile, logLevel: 'error', build: { outDir, emptyOutDir: true, sourcemap: false } })
  server = await preview({ configFile, build: { outDir }, preview: { port: 0, open: false } })
  browser = await chromium.launch({ executablePath: findBrowser() })
})

afterAll(async () => {
  await browser?.close()
  await server?.close()
  rmSync(outDir, { recursive: true, force: true })
})

it('runs a widget folder that was copied into the built application, on the same classes', async () => {
  const folder = join(outDir, 'widgets/Outside')
  mkdirSync(folder, { recursive: true })
  writeFileSync(join(folder, 'names.js'), `export const greeting = 'Hello from outside'`)
  writeFileSync(
    join(folder, 'Widget.js'),
    `import BaseWidget from 'kesto/BaseWidget'
     import Point from 'corvane/geometry/Point'
     import { greeting } from './names.js'

     export default class Widget extends BaseWidget {
       static templateString = '<p>' + greeting + '</p>'
       where = new Point(8, 50)
     }`,
  )
  const page = await browser.newPage()
  await page.goto(server.resolvedUrls!.local[0]!)
  // As text, so that the imports are the page's own.
  const found = await page.evaluate(`(async () => {
    const { loadModule } = await import('kesto/modules')
    const { default: BaseWidget } = await import('kesto/BaseWidget')
    const { default: Control } = await import('toolkit/Control')
    const Outside = await loadModule('widgets/Outside/Widget')
    const Built = await loadModule('widgets/samplewidgets/Simple/Widget')
    const widget = new Outside({ id: 'outside' })
    return {
      text: widget.domNode.textContent,
      longitude: widget.where.getLongitude(),
      isControl: widget instanceof Control,
      isShared: Object.getPrototypeOf(Outside) === BaseWidget && Object.getPrototypeOf(Built) === BaseWidget,
    }
  })()`)
  expect(found).toEqual({ text: 'Hello from outside', longitude: 8, isControl: true, isShared: true })
})
