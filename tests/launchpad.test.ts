import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import layout from '../app/themes/LaunchpadTheme/layouts/default/config.json'
import expectReadable from './expectReadable'
import { openApplication, phone } from './openPage'
import town from './town'

const demo = (i: number) => ({ id: `w${i}`, label: `Tool ${i}`, uri: 'widgets/samplewidgets/Demo/Widget' })
const { widgetOnScreen, widgetPool, mobileLayout } = layout
/** Includes the search box, which the layout only has a slot for. */
const widgets = widgetOnScreen.widgets.map((widget) => ({ ...widget, visible: true }))
const config = {
  ...town,
  title: 'Trees',
  subtitle: 'and streets',
  about: 'widgets/About/Widget',
  links: [{ label: 'Town <b>hall</b>', url: 'javascript:alert(1)' }],
  theme: { name: 'LaunchpadTheme', styles: ['default'] },
  widgetOnScreen: { widgets },
  widgetPool: { ...widgetPool, widgets: Array.from({ length: 10 }, (_, i) => demo(i)) },
  mobileLayout,
}

const boxOf = async (page: Page, selector: string) => (await page.locator(selector).boundingBox())!

test('the search box is in the header, and titles that were hidden to make room for it come back', async () => {
  const { page, errors } = await openApplication('', { config })
  await page.waitForSelector('.kesto-widget-search input')
  const isInside = async () => {
    const [header, search] = [
      await boxOf(page, '.kesto-widget-header'),
      await boxOf(page, '.kesto-widget-search'),
    ]
    const links = await boxOf(page, '.links-icon')
    return search.x > header.x && search.x + search.width <= links.x && search.y > header.y
  }
  const countTexts = async () => {
    const texts = await page.locator('.kesto-widget-header .titles').innerText()
    return texts.split(/\s*\n\s*/).filter(Boolean).length
  }
  for (const [width, count] of [
    [1280, 2],
    [690, 1],
    [620, 0],
    [1280, 2],
  ] as const) {
    await page.setViewportSize({ width, height: 700 })
    await expect.poll(countTexts).toBe(count)
    await expect.poll(isInside).toBe(true)
  }

  // The About page can be closed, and reopens as it was.
  const about = page.locator('.kesto-widget-about')
  for (let i = 0; i < 2; i++) {
    await page.click('.links-icon')
    expect(await page.getAttribute('.kesto-launchpad-links a', 'href')).toBeNull()
    await page.click('.kesto-launchpad-links >> text=About')
    await about.waitFor()
    await page.click('.kesto-launchpad-panel .close-btn')
    await about.waitFor({ state: 'hidden' })
  }
  expect(await about.count()).toBe(1)
  expect(errors).toEqual([])
})

test.each(['', '?locale=ar'])(
  'on a phone, everything is within reach and can be read (%s)',
  async (query) => {
    const { page, errors, waitForIdle } = await openApplication(query, { config, ...phone })
    await page.waitForSelector('.kesto-widget-search input')
    await waitForIdle()
    await expectReadable(page, 'closed', false)
    await page.locator('.kesto-anchorbar-iconitem:visible').last().tap()
    await expectReadable(page, 'more', false)
    await page.tap('[aria-label="Tool 9"]')
    await page.waitForSelector('.kesto-widget-demo')
    await expect.poll(async () => (await boxOf(page, '#w9_panel')).y).toBe(390)
    await expectReadable(page, 'open', false)
    await page.tap('#w9_panel .min-btn')
    await expect.poll(async () => (await boxOf(page, '#w9_panel')).width).toBe(40)
    // The icon of the folded panel can be dragged with a finger.
    const from = await boxOf(page, '#w9_panel')
    const touch = await page.context().newCDPSession(page)
    const touchAt = (x: number, y: number) => [{ x: from.x + 20 + x, y: from.y + 20 + y }]
    await touch.send('Input.dispatchTouchEvent', { type: 'touchStart', touchPoints: touchAt(0, 0) })
    for (const y of [40, 80])
      await touch.send('Input.dispatchTouchEvent', { type: 'touchMove', touchPoints: touchAt(0, y) })
    await touch.send('Input.dispatchTouchEvent', { type: 'touchEnd', touchPoints: [] })
    await expect.poll(async () => (await boxOf(page, '#w9_panel')).y).toBe(from.y + 80)
    expect(errors.filter((text) => !text.includes('404'))).toEqual([])
  },
)
