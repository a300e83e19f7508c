import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { openApplication, phone, runInPage } from './openPage'
import town, { headerOf, mapBelowHeader } from './town'

const demo = (i: number) => ({ id: `w${i}`, label: `Tool ${i}`, uri: 'widgets/samplewidgets/Demo/Widget' })

const withTools = (count: number) => ({
  ...town,
  title: 'Trees',
  about: 'widgets/About/Widget',
  theme: { name: 'PlateauTheme', styles: ['default'] },
  map: mapBelowHeader,
  widgetOnScreen: {
    widgets: [headerOf('PlateauTheme')],
  },
  widgetPool: {
    panel: {
      uri: 'themes/PlateauTheme/panels/FoldablePanel/Panel',
      position: { top: 48, right: 0, bottom: 0, width: 360, relativeTo: 'browser' },
    },
    widgets: Array.from({ length: count }, (_, i) => demo(i)),
  },
})

/** The left, top, right, and bottom edge of an element on the page. */
const edgesOf = (page: Page, selector: string) =>
  page.$eval(selector, (element) => {
    const { left, top, right, bottom } = element.getBoundingClientRect()
    return [left, top, right, bottom].map(Math.round)
  })

test('the map makes room for a panel beside it, and takes the room back when the panel folds or closes', async () => {
  const { page, errors } = await openApplication('', { config: withTools(3) })
  const map = () => edgesOf(page, '#map')
  await page.click('.icon-strip [title="Tool 0"]')
  await page.waitForSelector('text=I am a demo widget.')
  await expect.poll(map).toEqual([0, 48, 920, 800])
  expect(await edgesOf(page, '#w0_panel')).toEqual([920, 48, 1280, 800])

  const count = () => runInPage<number>(page, 'return window.resizes')
  await runInPage(page, 'window.resizes = 0; _viewerMap.on("resize", () => window.resizes++)')
  await page.click('#w0_panel .foldable-btn')
  await expect.poll(map).toEqual([0, 48, 1280, 800])
  await page.click('#w0_panel .foldable-btn')
  await expect.poll(map).toEqual([0, 48, 920, 800])
  await page.click('text=About')
  await page.waitForSelector('.kesto-widget-about img')
  await page.setViewportSize({ width: 1000, height: 700 })
  await expect.poll(map).toEqual([0, 48, 640, 700])
  await page.click('.close-btn:visible')
  await expect.poll(map).toEqual([0, 48, 1000, 700])
  // The map is resized once for each change, and not at all when one panel replaces another.
  expect(await count()).toBeLessThanOrEqual(5)
  expect(errors).toEqual([])
})

test("if a tool's icon is clicked while its panel fades out, the tool opens again", async () => {
  const config = withTools(1)
  const { panel } = config.widgetPool
  const onScreen = { ...demo(1), panel, position: { left: 60, top: 60 } }
  const { page } = await openApplication('', {
    config: { ...config, widgetOnScreen: { widgets: [...config.widgetOnScreen.widgets, onScreen] } },
  })
  for (const [id, icon] of [
    ['w0', '.icon-strip [title="Tool 0"]'],
    ['w1', '.kesto-widget-onscreen-icon[title="Tool 1"]'],
  ]) {
    const state = () => runInPage(page, `return _panelManager.getPanelById('${id}_panel')?.state`)
    const isPressed = (code = '') =>
      runInPage(page, `${code}; return document.querySelector('${icon}').ariaPressed`)
    await page.click(icon!)
    await expect.poll(state).toBe('active')
    expect(await isPressed(`document.querySelector('#${id}_panel .close-btn').click()`)).toBe('false')
    expect(await isPressed(`document.querySelector('${icon}').click()`)).toBe('true')
    await page.locator(`#${id}_panel`).evaluate(async (node) => {
      await Promise.all(node.getAnimations().map(({ finished }) => finished.catch(() => {})))
    })
    await expect.poll(state).toBe('active')
    expect(await isPressed()).toBe('true')
  }
})

test('on a phone, swiping turns the pages of tiles, and the map is above the panel', async () => {
  const { page } = await openApplication(`?find=${'Nowhere+'.repeat(40)}`, {
    config: withTools(16),
    ...phone,
  })
  await page.locator('.corvaneMapNotices').waitFor()
  await page.tap('.icon-strip [title="more"]')
  const tile = (i: number) => page.locator(`.kesto-header-more-popup button[title="Tool ${i}"]`)
  await tile(2).waitFor()
  // Notices don't cover the menu.
  await page.locator('.kesto-header-more-popup .point').last().click({ trial: true, timeout: 20_000 })
  const touch = await page.context().newCDPSession(page)
  const swipe = async (from: number, to: number) => {
    const touchAt = (x: number) => [{ x, y: 400 }]
    await touch.send('Input.dispatchTouchEvent', { type: 'touchStart', touchPoints: touchAt(from) })
    for (const x of [(from + to) / 2, to])
      await touch.send('Input.dispatchTouchEvent', { type: 'touchMove', touchPoints: touchAt(x) })
    await touch.send('Input.dispatchTouchEvent', { type: 'touchEnd', touchPoints: [] })
  }
  await swipe(100, 300)
  await tile(2).waitFor()
  await swipe(300, 100)
  await tile(15).waitFor()
  await swipe(300, 100)
  expect(await tile(15).isVisible()).toBe(true)

  await tile(15).click()
  await page.waitForSelector('.icon-strip [title="Tool 15"]')
  await page.waitForSelector('text=I am a demo widget.')
  await expect.poll(() => edgesOf(page, '#map')).toEqual([0, 48, 390, 390])
  expect(await edgesOf(page, '#w15_panel')).toEqual([0, 390, 390, 780])
  // The same page in a large window.
  await page.setViewportSize({ width: 1280, height: 800 })
  await expect.poll(() => edgesOf(page, '#w15_panel')).toEqual([920, 48, 1280, 800])
})
