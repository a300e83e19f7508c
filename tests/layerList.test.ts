import { expect, test } from 'vitest'
import { openApplication, phone, reusePage, runInPage } from './openPage'
import simulateFailure from './simulateFailure'
import town from './town'

const config = {
  ...town,
  widgetOnScreen: {
    panel: { uri: 'kesto/OnScreenWidgetPanel', position: { relativeTo: 'map' } },
    widgets: [
      { id: 'list', uri: 'widgets/LayerList/Widget', position: { left: 7, top: 7, relativeTo: 'map' } },
    ],
  },
  widgetPool: {},
}

test('on a phone, a tap hides a layer, and another layer can be moved', async () => {
  const { page, errors } = await openApplication('', { config, ...phone })
  await page.locator('.kesto-widget-onscreen-icon').tap()
  await page.getByRole('treeitem').first().waitFor()
  const names = () =>
    page.locator('.layer-row[aria-level="1"]').evaluateAll((rows) => rows.map((row) => row.ariaLabel!))
  const [first, second, ...others] = await names()

  const land = page.getByRole('treeitem', { name: 'Land and Buildings', exact: true })
  await land.getByRole('checkbox').tap()
  await expect.poll(() => runInPage(page, `return _viewerMap.getLayer('land').visible`)).toBe(false)
  expect(await land.getAttribute('aria-checked')).toBe('false')

  await page.getByRole('button', { name: second, exact: true }).tap()
  await page.getByRole('menuitem', { name: 'Move up' }).tap()
  await expect.poll(names).toEqual([second, first, ...others])
  expect(errors).toEqual([])
})

const openNext = reusePage()

test("if the server can't draw a layer, the list says why until it can", async () => {
  const { page } = await openNext(config)
  await page.locator('.kesto-widget-onscreen-icon').click()
  const land = page.getByRole('treeitem', { name: 'Land and Buildings', exact: true })
  await land.waitFor()
  const stopFailure = await simulateFailure(page, /LandAndBuildings\/MapServer\/export/, 'error')
  await runInPage(page, `_viewerMap.getLayer('land').refresh()`)
  const reason = land.getByText('drawn right now: The service is resting.')
  await reason.waitFor()
  await stopFailure()
  await reason.waitFor({ state: 'hidden' })
})

test("zooming to a layer on both sides of the date line doesn't show the whole world", async () => {
  const map = { ...town.map, itemId: 'where-people-live' }
  const { page, errors } = await openNext({ ...config, map })
  await page.locator('.kesto-widget-onscreen-icon').click()
  await page.getByRole('treeitem', { name: 'Counties and States', exact: true }).click()
  const [alaska, maine] = ['new Point(-152, 64)', 'new Point(-69, 45)']
  const checkView = () =>
    runInPage(
      page,
      `const { default: Point } = await import('corvane/geometry/Point')
      const isIn = (point) => { const { x, y } = _viewerMap.toScreen(point); return x > 0 && x < 1280 && y > 0 }
      return [isIn(${alaska}), isIn(${maine}), _viewerMap.extent.getWidth() < 3e7]`,
    )
  const zoom = async () => {
    await page.getByRole('button', { name: 'States', exact: true }).click()
    await page.getByRole('menuitem', { name: 'Zoom to' }).click()
    const isShown = expect.poll(checkView, { timeout: 10_000 }).toEqual([true, true, true])
    return isShown.then(
      () => true,
      () => false,
    )
  }
  // If a service takes too long to return the extent of its records, the map shows the whole world. Then try again.
  await expect.poll(zoom).toBe(true)
  expect(errors).toEqual([])
})
