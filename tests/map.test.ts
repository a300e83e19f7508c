import { expect, test } from 'vitest'
import { openApplication, phone, runInPage } from './openPage'
import simulateFailure from './simulateFailure'
import town from './town'

/** The map is covered until the on-screen widgets have loaded. */
const ready = `globalThis._viewerMap?.loaded
  && document.elementFromPoint(innerWidth / 2, innerHeight / 2)?.closest('.corvane-map')`
/** What the user sees of the map: its center and level, and every checkbox of the layer model. */
const readView = `
  const { default: LayerInfos } = await import('kesto/LayerInfos/LayerInfos')
  const model = await LayerInfos.getInstance(_viewerMap, _viewerMap.itemInfo)
  const boxes = {}
  model.traversal((info) => { boxes[info.id] = [info.isVisible(), info.isShowInMap()] })
  const { x, y } = _viewerMap.extent.getCenter()
  const view = { boxes, center: [Math.round(x), Math.round(y)], level: _viewerMap.getLevel() }`

const config = {
  ...town,
  keepAppState: true,
}

test('a link with a marker opens the map at its location', async () => {
  const { page, errors } = await openApplication('?marker=-96.7026;40.8136;;Meet%20here&level=16', { config })
  await page.waitForFunction(ready)
  const center = 'return _viewerMap.extent.getCenter().getLongitude().toFixed(5)'
  await expect.poll(() => runInPage(page, center)).toBe('-96.70260')
  expect(await runInPage(page, 'return _viewerMap.getLevel()')).toBe(16)
  // The marker appears shortly after the map has moved, above the map's three layers.
  await expect.poll(() => runInPage(page, 'return _viewerMap.graphicsLayerIds.length')).toBe(4)
  await page.mouse.click(640, 395)
  await page.waitForSelector('.corvanePopup >> text=Meet here')
  expect(errors).toEqual([])
})

test('after a reload, the user can return to the last view', async () => {
  const { page, errors } = await openApplication('', { config })
  await page.waitForFunction(ready)
  // The application reads the last view before it stores a new one.
  const hasReadView = () =>
    runInPage<boolean>(
      page,
      `const { default: MapManager } = await import('kesto/MapManager')
      return !!MapManager.getInstance().layerInfosObj`,
    )
  await expect.poll(hasReadView).toBe(true)
  const before = await runInPage(
    page,
    `${readView}
    for (const id of ['land_2', 'requests']) model.getLayerInfoById(id).setTopLayerVisible(false)
    model.getLayerInfoById('land_3').setTopLayerVisible(true)
    await _viewerMap.centerAndZoom(_viewerMap.extent.getCenter().offset(900, 300), 17)
    return view`,
  )
  const lastView = await runInPage(page, `${readView}; return view`)
  expect(lastView).not.toEqual(before)
  // Another application in the same folder stores its view separately.
  const url = page.url()
  await page.goto(`${url}?config=configs/cities.json`)
  await page.waitForFunction(ready)
  await expect.poll(hasReadView).toBe(true)
  await page.goto(url)
  await page.waitForFunction(ready)
  expect(await runInPage(page, `${readView}; return view`)).toEqual(before)
  await page.click('.appstate-tips')
  await expect.poll(() => runInPage(page, `${readView}; return view`)).toEqual(lastView)
  expect(errors).toEqual([])
})

test('on a phone, a tap opens a narrow pop-up, which leads to all of its content', async () => {
  const { page, errors } = await openApplication('', { config, ...phone })
  await page.waitForFunction(`${ready} && _viewerMap.getLayer('requests')?.graphics.length`)
  const [x, y] = await runInPage<number[]>(
    page,
    `const { graphics } = _viewerMap.getLayer('requests')
    const points = graphics.map(({ geometry }) => _viewerMap.toScreen(geometry))
    const { x, y } = points.find(({ x, y }) => x > 100 && x < 300 && y > 200 && y < 600)
    return [x, y]`,
  )
  await page.touchscreen.tap(x, y)
  await page.click('.corvanePopupMobile .titleButton.arrow')
  await page.waitForSelector('.corvaneMobilePopupInfoView >> text=Reported on')
  expect(errors).toEqual([])
})

/** Opens the default application with a large city at the center of the map, and smaller ones around it. */
async function openAtLosAngeles() {
  const opened = await openApplication('?center=-118.24;34.05&level=4')
  await opened.page.waitForFunction(ready)
  const readLongitude = 'return Math.round(_viewerMap.extent.getCenter().getLongitude())'
  await expect.poll(() => runInPage(opened.page, readLongitude)).toBe(-118)
  return opened
}

test('the keyboard opens a pop-up for the center of the map, and Escape returns to the map', async () => {
  const { page, errors } = await openAtLosAngeles()
  const map = page.getByRole('application')
  await map.press('Enter')
  const popup = page.getByRole('dialog')
  await popup.getByText('Los Angeles').first().waitFor()
  expect(await page.locator('.corvanePopupTitle').textContent()).toBe('Los Angeles')
  await expect.poll(() => popup.evaluate((node) => node.contains(document.activeElement))).toBe(true)
  await page.keyboard.press('Escape')
  await popup.waitFor({ state: 'hidden' })
  expect(await map.evaluate((node) => node === document.activeElement)).toBe(true)
  expect(errors).toEqual([])
})

test("a click reports the layers that didn't respond, and can query them again", async () => {
  const { page } = await openAtLosAngeles()
  const stopFailure = await simulateFailure(page, /MapServer\/\d+\/query/, 'broken')
  await page.mouse.click(640, 424)
  await page.getByText("“Cities and Borders” didn't respond.").waitFor()
  await stopFailure()
  await page.getByRole('button', { name: 'Try again' }).click()
  await page.locator('.corvanePopupTitle >> text=Los Angeles').waitFor()
  expect(await page.getByText("didn't respond").count()).toBe(0)
})

test('the browser prints the map with its title and legend, even if no panel shows the legend', async () => {
  const { page } = await openApplication()
  await page.waitForFunction(ready)
  const sheet = page.locator('.kesto-print')
  const print = () => page.evaluate(() => window.dispatchEvent(new Event('beforeprint')))
  const countPrinted = () => print().then(() => sheet.getByText('More than 1 million').count())
  await expect.poll(countPrinted).toBe(1)
  await page.emulateMedia({ media: 'print' })
  await sheet.getByText(await page.title(), { exact: true }).waitFor()
  expect((await sheet.locator('canvas').boundingBox())!.width).toBeGreaterThan(500)
  expect(await page.getByRole('button').count()).toBe(0)
  await page.evaluate(() => window.dispatchEvent(new Event('afterprint')))
  expect(await sheet.count()).toBe(0)
})
