// Creates the previews of the themes' layouts from the running application. Run `npm start` first, and then:
// node scripts/make/previews.mjs [http://localhost:8080]
import { readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { createCanvas, loadImage } from '@napi-rs/canvas'
import { chromium } from 'playwright-core'
import { findBrowser } from '../browser.mjs'

const [url = 'http://localhost:8080'] = process.argv.slice(2)
const themes = new URL('../../app/themes/', import.meta.url)
const size = { width: 240, height: 150 }
/** Four times the size of a preview, plus the width of the builder's own panel. */
const viewport = { width: size.width * 4 + 300, height: size.height * 4 }

const browser = await chromium.launch({ executablePath: findBrowser() })
for (const [query, file] of Object.entries({ '': 'icon.png', '?locale=ar': 'icon_rtl.png' })) {
  const page = await browser.newPage({ viewport, bypassCSP: true })
  await page.goto(`${url}/builder/${query}#look`)
  const frame = await waitForMapFrame(page)
  await frame.addStyleTag({ content: '.kesto-widget-placeholder { display: none }' })
  for (const theme of readdirSync(themes).filter((name) => name.endsWith('Theme'))) {
    await page.selectOption('#theme', theme)
    const { layouts } = JSON.parse(readFileSync(new URL(`${theme}/manifest.json`, themes), 'utf8'))
    for (const { name } of layouts) {
      await page.click(`#layouts label:has([src*="/${theme}/layouts/${name}/"]) input`)
      const screenshot = await takeScreenshot(page, frame)
      writeFileSync(new URL(`${theme}/layouts/${name}/${file}`, themes), await shrink(screenshot))
      console.log(`${theme}/${name}/${file}`)
    }
  }
}
await browser.close()

async function waitForMapFrame(page) {
  const frame = () => page.frame({ url: /mode=config/ })
  while (!(await frame()?.evaluate(() => window._viewerMap?.loaded))) await page.waitForTimeout(100)
  return frame()
}

/** Takes a screenshot of the application with its legend open, or else its first tool, after everything has loaded. */
async function takeScreenshot(page, frame) {
  await page.waitForTimeout(2000)
  const icons = ['.icon-node', '.title-node', '.kesto-widget-onscreen-icon', '.kesto-anchorbar-iconitem']
  const tools = frame.locator(`:is(${icons})`)
  const legend = tools.and(frame.locator('[title="Legend"], [aria-label="Legend"]'))
  await ((await legend.count()) ? legend : tools).first().click()
  await page.mouse.move(0, 0)
  await page.waitForTimeout(1500)
  // Close the box of the Box theme, because an open one looks the same in every layout.
  const boxToggle = frame.locator('.boxToggle')
  if (await boxToggle.count()) await boxToggle.click()
  await page.waitForTimeout(1000)
  await frame.waitForFunction(() => !window._viewerMap.updating)
  return page.locator('#application').screenshot()
}

async function shrink(screenshot) {
  const canvas = createCanvas(size.width, size.height)
  const context = canvas.getContext('2d')
  context.imageSmoothingQuality = 'high'
  context.drawImage(await loadImage(screenshot), 0, 0, size.width, size.height)
  return canvas.toBuffer('image/png')
}
