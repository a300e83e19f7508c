// Makes the pictures of the themes' layouts from the running application: npm start, and beside it
// node scripts/previews.mjs [http://localhost:8080]
import { readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { createCanvas, loadImage } from '@napi-rs/canvas'
import { chromium } from 'playwright-core'
import { findBrowser } from './browser.mjs'

const [address = 'http://localhost:8080'] = process.argv.slice(2)
const themes = new URL("file:///tmp/t3/themes/")
const size = { width: 240, height: 150 }
/** The page is four times as large; what the builder shows beside it comes on top. */
const viewport = { width: size.width * 4 + 300, height: size.height * 4 }

const browser = await chromium.launch({ executablePath: findBrowser() })
for (const [query, file] of Object.entries({ '': 'icon.png', '?locale=ar': 'icon_rtl.png' })) {
  for (const theme of readdirSync(themes)) {
    const { layouts } = JSON.parse(readFileSync(new URL(`${theme}/manifest.json`, themes), 'utf8'))
    for (const { name } of layouts) {
      const picture = await take(query, theme, name)
      writeFileSync(new URL(`${theme}/layouts/${name}/${file}`, themes), await shrink(picture))
      console.log(`${theme}/${name}/${file}`)
    }
  }
}
await browser.close()

/** The application as the builder's preview shows it in a layout, with its first tool open. */
async function take(query, theme, layout) {
  const page = await browser.newPage({ viewport })
  await page.goto(`${address}/builder/${query}`)
  await mapOf(page, 'config')
  await page.selectOption('#theme', theme)
  await page.click(`#layouts input[value="${layout}"]`)
  await page.click(`#layouts input[value="${layout}"]:checked`)
  await page.click('#preview')
  const frame = await mapOf(page, 'preview')
  await frame.click(':is(.icon-node, .kesto-widget-onscreen-icon)')
  // Its panel fades in, and its widget comes.
  await page.waitForTimeout(2000)
  const picture = await page.locator('#application').screenshot()
  await page.close()
  return picture
}

async function mapOf(page, mode) {
  const frame = () => page.frame({ url: new RegExp(`mode=${mode}`) })
  const isReady = () => window._viewerMap?.loaded && !window._viewerMap.updating
  while (!(await frame()?.evaluate(isReady))) await page.waitForTimeout(100)
  return frame()
}

async function shrink(picture) {
  const canvas = createCanvas(size.width, size.height)
  const context = canvas.getContext('2d')
  context.imageSmoothingQuality = 'high'
  context.drawImage(await loadImage(picture), 0, 0, size.width, size.height)
  return canvas.toBuffer('image/png')
}
