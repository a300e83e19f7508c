import { expect, test } from 'vitest'
import { openApplication, phone, runInPage } from './openPage'

const ready = `globalThis._viewerMap?.loaded && document.querySelector('.corvaneScalebarLine')`
const level = 'return _viewerMap.getLevel()'
const center = 'const { x, y } = _viewerMap.extent.getCenter(); return [x, y].map(Math.round)'

test('two quick clicks zoom in two levels, and the button is disabled at the last level', async () => {
  const { page, errors } = await openApplication()
  await page.waitForFunction(ready)
  const before = await runInPage<number>(page, level)
  const zoomInButton = page.getByRole('button', { name: 'Zoom in' })
  await zoomInButton.click()
  await zoomInButton.click()
  await expect.poll(() => runInPage(page, level)).toBe(before + 2)
  await runInPage(page, 'await _viewerMap.setLevel(_viewerMap.getMaxZoom())')
  expect(await zoomInButton.getAttribute('aria-disabled')).toBe('true')
  await page.getByRole('button', { name: 'Zoom out' }).press('Enter')
  await expect.poll(() => zoomInButton.getAttribute('aria-disabled')).toBe('false')
  expect(errors).toEqual([])
})

test('the home button shows the configured extent, whatever the map was opened with', async () => {
  const { page, errors } = await openApplication('?center=24.94,60.17&level=9')
  await page.waitForFunction(ready)
  const home = page.getByRole('button', { name: 'Home' })
  await home.click()
  const atHome = page.locator('.kesto-widget-homebutton.inHome')
  await atHome.waitFor()
  const [x, y] = await runInPage<number[]>(page, center)
  expect([x! / 1e5, y! / 1e5].map(Math.round)).toEqual([-107, 46])
  expect(await runInPage(page, 'return _viewerMap.getLevel()')).toBe(4)
  await runInPage(page, 'await _viewerMap.panBy(0.3, 0)')
  expect(await atHome.count()).toBe(0)
  expect(errors).toEqual([])
})

test('the map follows the device until the button is pressed again', async () => {
  const geolocation = { longitude: 24.94, latitude: 60.17 }
  const { page, errors } = await openApplication('', { geolocation, permissions: ['geolocation'], ...phone })
  await page.waitForFunction(ready)
  const button = page.getByRole('button', { name: 'Find my location' })
  await button.tap()
  const readLongitude = () =>
    runInPage(page, 'return _viewerMap.extent.getCenter().getLongitude().toFixed(2)')
  await expect.poll(readLongitude).toBe('24.94')
  // Check the errors now: when the simulated device moves, the browser loses it for a moment.
  expect(errors).toEqual([])
  await page.context().setGeolocation({ longitude: 25.5, latitude: 60.2 })
  await expect.poll(readLongitude).toBe('25.50')
  const markerCount = 'return _viewerMap.graphics.graphics.length'
  await expect.poll(() => runInPage(page, markerCount)).toBe(1)
  await button.tap()
  expect(await runInPage(page, markerCount)).toBe(0)
  expect(await button.getAttribute('aria-pressed')).toBe('false')
})

test("if the user doesn't share their location, a message says that it wasn't found", async () => {
  const { page } = await openApplication('', { permissions: [] })
  await page.waitForFunction(ready)
  const button = page.getByRole('button', { name: 'Find my location' })
  await button.click()
  await page.getByRole('alertdialog').getByText('Can not find your location.').waitFor()
  expect(await button.getAttribute('aria-pressed')).toBe('false')
})

test("on-screen widgets don't cover each other", async () => {
  const tablet = { viewport: { width: 768, height: 1024 } }
  for (const options of [{}, tablet, phone]) {
    const { page } = await openApplication('', options)
    await page.waitForFunction(ready)
    const bar = '.kesto-widget-attributetable-bar'
    const parts = page.locator(`.kesto-widget-onscreen-icon, .kesto-widget, .corvane-attribution, ${bar}`)
    await expect.poll(() => parts.count()).toBe(10)
    const boxes = await parts.evaluateAll((nodes) => nodes.map((node) => node.getBoundingClientRect()))
    for (const [index, a] of boxes.entries())
      for (const b of boxes.slice(index + 1))
        expect(a.right <= b.left || b.right <= a.left || a.bottom <= b.top || b.bottom <= a.top).toBe(true)
  }
})
